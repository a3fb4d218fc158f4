/*
 * Checks in tables how the environment and the stored choice decide the inference mode, and how
 * the mode, the provider and the overrides decide where live windows are perceived.
 */
import { expect, test } from 'vitest';

import type { InferenceMode } from '../../data/secureStore/inferenceModes.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import type { Env } from '../../shared/env.ts';
import {
  createEffectiveProviderSettings,
  resolveInferenceMode,
  resolvePerceptionPlan,
} from './inferenceRouting.ts';

/**
 * Only "1" enables local inference; the table shows that "true" doesn't.
 */
const ENABLED = { KELVO_ENABLE_LOCAL_INFERENCE: '1' };

test.each<[Env, string | null, InferenceMode]>([
  [{}, null, 'cloud'],
  [{}, 'local', 'cloud'],
  [{ KELVO_ENABLE_LOCAL_INFERENCE: 'true' }, 'local', 'cloud'],
  [ENABLED, 'local', 'local'],
  [{ KELVO_INFERENCE_MODE: 'hybrid' }, null, 'hybrid'],
  [{ ...ENABLED, KELVO_INFERENCE_MODE: 'LOCAL' }, 'hybrid', 'hybrid'],
])('with %j and the stored choice %j, the mode is %s', (env, persisted, expected) => {
  // An environment mode needs no enabling, as with "hybrid". "LOCAL" isn't a valid mode because of
  // its capitals, so the stored choice applies.
  expect(resolveInferenceMode(env, persisted)).toBe(expected);
  const settings = createEffectiveProviderSettings({
    providerSettings: { get: () => 'openai' },
    inferenceModeSettings: { get: () => persisted as InferenceMode | null },
    env,
  });
  // Only the local mode replaces the chosen provider; hybrid keeps it.
  expect(settings.get()).toBe(expected === 'local' ? 'local' : 'openai');
});

/** Each plan, as the set of its properties that are true. */
test.each<[InferenceMode, ProviderId, Env, string]>([
  ['cloud', 'google', {}, 'fused requiresGoogleKey'],
  ['cloud', 'anthropic', {}, 'requiresGoogleKey'],
  ['cloud', 'openai', {}, ''],
  ['hybrid', 'openai', {}, 'local fused'],
  ['local', 'local', {}, 'local fused'],
  ['cloud', 'google', { KELVO_LOCAL_ASR: '1', KELVO_ASR_SERVICE: 'gemini' }, 'local fused'],
  ['cloud', 'google', { KELVO_ASR_SERVICE: 'local' }, 'local fused'],
  ['local', 'local', { KELVO_ASR_SERVICE: 'gemini' }, 'requiresGoogleKey'],
  ['hybrid', 'google', { KELVO_FUSED_PERCEPTION: '0' }, 'local'],
  ['cloud', 'openai', { KELVO_FUSED_PERCEPTION: '1' }, 'fused'],
  ['cloud', 'google', { KELVO_FUSED_PERCEPTION: 'yes' }, 'fused requiresGoogleKey'],
])('%s on %s with %j: %s', (mode, activeProvider, env, expected) => {
  const plan = resolvePerceptionPlan(env, { mode, activeProvider });
  // The names come in the order in which the plan lists its properties, so the expected strings
  // must follow it: local, fused, requiresGoogleKey.
  const holds = Object.entries(plan).filter(([, value]) => value as boolean);
  expect(holds.map(([name]) => name).join(' ')).toBe(expected);
});
