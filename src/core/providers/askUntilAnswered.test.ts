/*
 * Runs askUntilAnswered against requests that always fail, and checks when it asks again and when
 * it gives up. The table test moves the held timers on in small steps and compares the gaps
 * between requests with the expected waits. The last test instead replaces the clock that measures
 * how long a connection has been missing.
 */
import { beforeEach, expect, test, vi } from 'vitest';

import { withClass } from '../../shared/llmErrors.ts';
import { holdTimers } from '../../shared/testTimers.ts';
import { askUntilAnswered, type Patience } from './askUntilAnswered.ts';

beforeEach(() => {
  holdTimers();
  // With 0 here, the random stretch of each wait is a factor of 1, so the gaps come out as exact
  // numbers.
  vi.spyOn(Math, 'random').mockReturnValue(0);
});

const refused = (retryAfterMs?: number) =>
  Object.assign(withClass(new Error('429'), 'RATE_LIMIT'), { retryAfterMs });
const offline = new Error('fetch failed');
const DOUBLING = [500, 1000, 2000, 4000, 8000, 16_000, 32_000];

// Each row gives the failure of the nth request and the gaps expected between requests. Two waits
// of 30,000 ms leave 20,000 of the 80,000 for 'minute', so a third is not begun. After two
// refusals, the count of failures without a connection starts at zero, which allows two more
// retries, while the doubling goes on.
test.each<[string, Patience, (n: number) => Error, number[]]>([
  ['refused for now', 'seconds', () => refused(), [500, 1000, 2000, 4000]],
  [
    'refused, with a wait that the vendor demands',
    'minute',
    () => refused(30_000),
    [30_000, 30_000],
  ],
  ['refused for longer than anybody waits', 'seconds', () => refused(11_000), []],
  ['not connected', 'minutes', () => offline, [500, 1000]],
  [
    'not connected once, then refused',
    'seconds',
    (n) => (n === 1 ? offline : refused(0)),
    [500, 1000, 2000, 4000],
  ],
  [
    'refused twice, then not connected',
    'minutes',
    (n) => (n <= 2 ? refused() : offline),
    [500, 1000, 2000, 4000],
  ],
  ['not connected, for a run', 'reconnect', () => offline, DOUBLING],
  ['rejected', 'minutes', () => withClass(new Error('401'), 'AUTH'), []],
  ['out of credit', 'minutes', () => withClass(new Error('429'), 'CREDITS'), []],
])(
  'a request that is always %s, with patience for %s',
  async (_name, patience, failure, expected) => {
    const askedAt: number[] = [];
    let now = 0;
    const result = askUntilAnswered(
      () => {
        askedAt.push(now);
        return Promise.reject(failure(askedAt.length));
      },
      { patience },
    ).catch((error: unknown) => error);
    while (now < 120_000) {
      // Moves first, so that a request sent during this step records the time at which the step
      // ends.
      now += 500;
      await vi.advanceTimersByTimeAsync(500);
    }
    expect(await result).toEqual(failure(askedAt.length));
    expect(askedAt.slice(1).map((at, index) => at - askedAt[index]!)).toEqual(expected);
  },
);

test('an answer that always takes too long is only paid for three times, also after a night', async () => {
  const night = 8 * 60 * 60_000;
  let now = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => now);
  const ask = vi.fn(() => {
    // The first failure comes after the night, and 'reconnect' counts from there. The second comes
    // 300,000 ms later, within the 540,000 allowed, and the third at 600,000, which ends it.
    now += ask.mock.calls.length === 1 ? night : 300_000;
    return Promise.reject(offline);
  });
  const result = askUntilAnswered(ask, { patience: 'reconnect' }).catch((error: unknown) => error);
  await vi.advanceTimersByTimeAsync(120_000);
  expect(await result).toBe(offline);
  expect(ask).toHaveBeenCalledTimes(3);
});
