/*
 * Checks the order in which a provider is chosen, and which key a run gets from the stored slots
 * or the environment.
 */
import { expect, test } from 'vitest';

import type { ProviderId } from '../../models/providerIds.ts';
import { resolveProviderId } from './providerSelection.ts';
import { resolveRunKey } from './runKeys.ts';

// Names must match exactly: 'Google' is ignored, so the stored 'anthropic' wins, and 'azure' in
// both places leads to the default.
test.each<[string | undefined, string | null, ProviderId]>([
  [undefined, null, 'google'],
  ['', 'openai', 'openai'],
  ['anthropic', 'openai', 'anthropic'],
  ['Google', 'anthropic', 'anthropic'],
  ['azure', 'azure', 'google'],
  [undefined, 'local', 'local'],
])(
  'with %j in the environment and %j stored, the provider is %s',
  (forced, persisted, expected) => {
    expect(resolveProviderId({ KELVO_PROVIDER: forced }, persisted)).toBe(expected);
  },
);

test.each([
  ['openai', 'o'],
  ['google', ''],
  ['local', ''],
  ['anthropic', 'a'],
  ['a-provider-of-tomorrow', 'a'],
])('%s never gets the key of another provider', (provider, expected) => {
  // Only two slots are filled and the environment is empty, so Google's key comes out as an empty
  // string.
  const keys: Record<string, string> = { openai: 'o', claude: 'a' };
  expect(resolveRunKey(provider, { get: (slot) => keys[slot] ?? null }, {})).toBe(expected);
});

test.each([
  [{ CLAUDE_API_KEY: 'c' }, 'c'],
  [{ CLAUDE_API_KEY: 'c', ANTHROPIC_API_KEY: 'a' }, 'a'],
])('an empty slot counts as missing: the environment %j provides the key %s', (env, expected) => {
  expect(resolveRunKey('anthropic', { get: () => '' }, env)).toBe(expected);
});
