/*
 * Checks how durations are read, and which of a vendor's hints about waiting wins when there are
 * several or none.
 */
import { expect, test, vi } from 'vitest';

import { demandedWait, readDuration } from './demandedWait.ts';

test.each([
  ['32s', 32_000],
  ['0.5s', 500],
  ['6m0s', 360_000],
  ['1h2m3.5s', 3_723_500],
  ['250ms', 250],
  ['soon', undefined],
])('the duration %s', (text, ms) => {
  expect(readDuration(text)).toBe(ms);
});

// The milliseconds header comes before the one in seconds. A reset time counts only where nothing
// remains, hence 7 s and not 1 h.
test.each<[Record<string, string>, string, number | undefined]>([
  [{ 'retry-after-ms': '1500', 'retry-after': '2' }, '', 1500],
  [{ 'retry-after': '20' }, '', 20_000],
  [{ 'retry-after': 'Thu, 01 Jan 2026 00:00:30 GMT' }, '', 30_000],
  [{ 'retry-after': 'Wed, 31 Dec 2025 00:00:00 GMT' }, '', undefined],
  [{}, 'Rate limit reached: Limit 3, Used 3. Please try again in 1m20s.', 80_000],
  [
    {
      'x-ratelimit-remaining-requests': '9',
      'x-ratelimit-reset-requests': '1h',
      'x-ratelimit-remaining-tokens': '0',
      'x-ratelimit-reset-tokens': '7s',
    },
    '',
    7000,
  ],
  [{}, 'The engine is overloaded, please try again later.', undefined],
])('the wait that %j and “%s” demand', (headers, message, ms) => {
  // Dates are measured against this moment: 30 seconds later gives 30,000, and a past date is
  // ignored.
  vi.setSystemTime('2026-01-01T00:00:00Z');
  expect(demandedWait(new Headers(headers), message)).toBe(ms);
  vi.useRealTimers();
});
