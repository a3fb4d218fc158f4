import { expect, test } from 'vitest';

import {
  builtInRoleModel,
  type ModelRole,
  resolveBrowseModel,
  resolveRoleModel,
} from './roleModels.ts';

const pushed = { surfacingGather: { google: 'gemini-9', openai: ' ', anthropic: { id: 'x' } } };

test.each<[string, ModelRole, Record<string, string>, string | undefined, object, string]>([
  ['the built-in model', 'surfacingDetect', {}, 'google', {}, 'gemini-3.1-flash-lite'],
  ['a pushed model', 'surfacingGather', {}, 'google', pushed, 'gemini-9'],
  ['a blank pushed model', 'surfacingGather', {}, 'openai', pushed, 'gpt-5.6-luna'],
  ['a pushed record', 'surfacingGather', {}, 'anthropic', pushed, 'claude-sonnet-4-6'],
  ['an unknown provider', 'enrichment', {}, 'Google', {}, 'claude-opus-4-8'],
  ['no provider', 'chat', {}, undefined, {}, 'claude-sonnet-4-6'],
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
  expect(resolveBrowseModel({}, { browse: { openai: 'x' } })).toBe('gemini-3.8-flash');
  expect(builtInRoleModel('browse', 'openai')).toBe('');
});
