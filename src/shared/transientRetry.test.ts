/*
 * Checks which failures are worth another attempt, then how the retry loop spaces, reports and
 * ends its attempts. An injected `sleep` or a delay of 0 keeps the tests from really waiting.
 */
import { expect, test, vi } from 'vitest';

import { isTransientNetworkError, withTransientRetry } from './transientRetry.ts';

test.each([
  [true, new TypeError('fetch failed')],
  [true, new Error('Request timed out.')],
  [true, new Error('Connection error.', { cause: new Error('connect ECONNREFUSED ::1:80') })],
  [true, 'socket hang up'],
  [false, new Error('429 rate limit exceeded: slow down')],
  [false, new Error('This operation was aborted')],
  [true, new Error('failed', { cause: new Error('UND_ERR_SOCKET: other side closed') })],
  [false, new Error('404 model: x (type: not_found_error)')],
])('returns %s for the failure: %s', (expected, failure) => {
  expect(isTransientNetworkError(failure)).toBe(expected);
});

test('a call is repeated after connection failures, with increasing delays', async () => {
  const waits: number[] = [];
  const onRetry = vi.fn();
  const operation = vi
    .fn<() => Promise<string>>()
    .mockRejectedValueOnce(new Error('fetch failed'))
    .mockRejectedValueOnce(new Error('ECONNRESET'))
    .mockResolvedValue('done');
  const sleep = async (ms: number) => waits.push(ms);
  expect(await withTransientRetry(operation, { onRetry, sleep })).toBe('done');
  // The default 300 ms is multiplied by the retry's number: 300 × 1, then 300 × 2. The third call
  // succeeds, so there is no third wait.
  expect(waits).toEqual([300, 600]);
  expect(onRetry.mock.calls.map(([retry]) => retry as number)).toEqual([1, 2]);
});

// With the default of 2 retries, a connection failure is thrown after 1 + 2 = 3 calls.
test.each([
  ['the last connection failure', new Error('fetch failed'), 3],
  ['any other failure, without a retry,', new Error('401 invalid api key'), 1],
])('%s is thrown unchanged', async (_name, failure, calls) => {
  const operation = vi.fn(() => Promise.reject(failure));
  // `toBe` compares identity, so wrapping or copying the error would fail here.
  await expect(withTransientRetry(operation, { delayMs: 0 })).rejects.toBe(failure);
  expect(operation).toHaveBeenCalledTimes(calls);
});
