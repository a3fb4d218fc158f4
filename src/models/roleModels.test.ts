/*
 * Checks the order in which a role's model is chosen: environment variable, pushed model, built-in
 * model. The environment is passed in as a plain object, so the variables of the machine don't
 * affect the results.
 */
import { expect, test } from 'vitest';

import {
  builtInRoleModel,
  MODEL_REGISTRY,
  type ModelRole,
  resolveBrowseModel,
  resolveRoleModel,
} from './roleModels.ts';

/**
 * Only the Google value is usable. The blank string and the record must each fall through to the
 * built-in model.
 */
const pushed = { surfacingGather: { google: 'gemini-9', openai: ' ', anthropic: { id: 'x' } } };

// Provider names match exactly, so 'Google' falls back to the Anthropic column. A variable's value
// is returned as it stands, spaces included.
test.each<[string, ModelRole, Record<string, string>, string | undefined, object, string]>([
  [
    'the built-in model',
    'surfacingDetect',
    {},
    'google',
    {},
    MODEL_REGISTRY.surfacingDetect.google,
  ],
  ['a pushed model', 'surfacingGather', {}, 'google', pushed, 'gemini-9'],
  [
    'a blank pushed model',
    'surfacingGather',
    {},
    'openai',
    pushed,
    MODEL_REGISTRY.surfacingGather.openai,
  ],
  [
    'a pushed record',
    'surfacingGather',
    {},
    'anthropic',
    pushed,
    MODEL_REGISTRY.surfacingGather.anthropic,
  ],
  ['an unknown provider', 'enrichment', {}, 'Google', {}, MODEL_REGISTRY.enrichment.anthropic],
  ['no provider', 'chat', {}, undefined, {}, MODEL_REGISTRY.chat.anthropic],
  [
    'the environment takes priority',
    'surfacingGather',
    { KELVO_SURFACE_GATHER_MODEL: ' g ' },
    'google',
    pushed,
    ' g ',
  ],
  [
    "card chat follows the gather's",
    'cardChat',
    { KELVO_SURFACE_GATHER_MODEL: 'g' },
    'local',
    {},
    'g',
  ],
  [
    'an empty variable is unset',
    'chat',
    { KELVO_CHAT_MODEL: '', KELVO_AGENT_MODEL: 'a' },
    'openai',
    {},
    'a',
  ],
])('%s', (_name, role, env, provider, bundle, expected) => {
  expect(resolveRoleModel(role, env, provider, bundle as Record<string, unknown>)).toBe(expected);
});

test('browsing always uses Gemini', () => {
  // The pushed OpenAI model is ignored, because browsing reads only the Google column.
  expect(resolveBrowseModel({}, { browse: { openai: 'x' } })).toBe(MODEL_REGISTRY.browse.google);
  expect(builtInRoleModel('browse', 'openai')).toBe('');
});
