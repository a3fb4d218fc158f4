import { getDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';

import { expect, test } from 'vitest';

import { MAX_TIMER_MS } from './env.ts';
import { applyConnectAttemptTimeout, resolveGoogleCallTimeoutMs } from './networkTimeouts.ts';

test.each([
  [undefined, 60_000],
  ['', 60_000],
  ['0.5', 60_000],
  ['-5', 60_000],
  ['soon', 60_000],
  ['Infinity', 60_000],
  [' 750 ', 750],
  ['2500.9', 2500],
  ['1e4', 10_000],
  ['99999999999', MAX_TIMER_MS],
])('reads a timeout of %j as %i ms', (value, expected) => {
  expect(resolveGoogleCallTimeoutMs({ KELVO_GOOGLE_CALL_TIMEOUT_MS: value })).toBe(expected);
});

test('the connection timeout is set for the whole process, however large the value', () => {
  const set = (wish?: string) =>
    applyConnectAttemptTimeout(undefined, { KELVO_CONNECT_ATTEMPT_TIMEOUT_MS: wish });
  expect(set('99999999999')).toBe(true);
  expect(getDefaultAutoSelectFamilyAttemptTimeout()).toBe(MAX_TIMER_MS);
  expect(set()).toBe(true);
  expect(getDefaultAutoSelectFamilyAttemptTimeout()).toBe(3000);
});

test('a runtime without the setting', () => {
  expect(applyConnectAttemptTimeout(null)).toBe(false);
});
