/*
 * Checks which failures count as a connection that got no response, given as errors or as a bare
 * string.
 */
import { expect, test } from 'vitest';

import { isTransientNetworkError } from './transientNetworkError.ts';

// "Connection error." and "failed" match nothing themselves, so these rows pass only through their
// cause.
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
