/*
 * Checks the order of precedence, environment before persisted choice before the default, and that
 * a wiring yields only its own provider's key. Matching is exact: `Google` with a capital is no
 * provider, so the persisted `anthropic` wins over it.
 */
import { expect, test } from 'vitest';

import type { ProviderId } from './providerIds.ts';
import { providerApiKey, resolveProviderId } from './providerSelection.ts';

test.each<[string | undefined, string | null, ProviderId]>([
  [undefined, null, 'google'],
  ['', 'openai', 'openai'],
  ['anthropic', 'openai', 'anthropic'],
  ['Google', 'anthropic', 'anthropic'],
  ['azure', 'azure', 'google'],
  [undefined, 'local', 'local'],
])('environment %j, persisted %j: %s', (forced, persisted, expected) => {
  expect(resolveProviderId({ KELVO_PROVIDER: forced }, persisted)).toBe(expected);
});

test.each([
  ['openai', 'o'],
  ['google', ''],
  ['local', ''],
  ['anthropic', 'a'],
  ['a-provider-of-tomorrow', 'a'],
])('%s never gets the key of another provider', (provider, expected) => {
  expect(providerApiKey({ provider, openaiApiKey: 'o' }, 'a')).toBe(expected);
});
