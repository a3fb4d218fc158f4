/*
 * Formats fixed instants in several time zones by setting `TZ` for the running process, then
 * restores it after each test.
 */
import { afterEach, expect, test } from 'vitest';

import { localDay, localMidnight, localWeekday, toLocalISO } from './localTime.ts';

const zoneBefore = process.env['TZ'];

afterEach(() => {
  // Assigning undefined to an environment variable would store the text "undefined".
  if (zoneBefore === undefined) delete process.env['TZ'];
  else process.env['TZ'] = zoneBefore;
});

// Most offsets move the instant to another day: 02:00 UTC less 3:30 is 22:30 the day before in St.
// John's. The 7.9 seconds in Kolkata are cut to 07, not rounded.
test.each([
  ['UTC', '2026-06-01T02:00:00.000Z', '2026-06-01T02:00:00+00:00', 'Monday'],
  ['Australia/Sydney', '2026-05-31T23:00:00.000Z', '2026-06-01T09:00:00+10:00', 'Monday'],
  ['Australia/Sydney', '2026-01-01T13:30:00.000Z', '2026-01-02T00:30:00+11:00', 'Friday'],
  ['America/New_York', '2026-06-01T02:00:00.000Z', '2026-05-31T22:00:00-04:00', 'Sunday'],
  ['Asia/Kolkata', '2026-06-01T02:00:07.900Z', '2026-06-01T07:30:07+05:30', 'Monday'],
  ['America/St_Johns', '2026-01-01T02:00:00.000Z', '2025-12-31T22:30:00-03:30', 'Wednesday'],
])('in %s, formats %s as %s', (zone, instant, local, weekday) => {
  process.env['TZ'] = zone;
  const date = new Date(instant);
  expect(toLocalISO(date)).toBe(local);
  expect(localDay(date)).toBe(local.slice(0, 10));
  expect(localWeekday(date)).toBe(weekday);
});

test('a midnight several days later stays a midnight if the clocks change in between', () => {
  process.env['TZ'] = 'America/New_York';
  const noonBefore = new Date('2026-03-07T17:00:00.000Z');
  expect(toLocalISO(localMidnight(noonBefore))).toBe('2026-03-07T00:00:00-05:00');
  // The clocks go forward on 8 March, so adding 48 hours would give 01:00 on the 9th.
  expect(toLocalISO(localMidnight(noonBefore, 2))).toBe('2026-03-09T00:00:00-04:00');
});
