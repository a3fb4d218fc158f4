/*
 * Checks whose names the calendar yields at a given moment, and how often the seeder reads it.
 * Each test builds a fake calendar with events placed in minutes around nine o'clock and passes
 * the current time in, so no real clock is involved. The number of listToday calls shows whether a
 * request started a new attempt or reused the latest one. A seeder remembers its latest attempt,
 * so the order of calls within a test matters.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';

import { createAttendeeSeeder } from './attendeeSeeder.ts';
import { type CalendarReads, resolveCurrentAttendeeNames } from './currentAttendees.ts';

const MINUTE = 60_000;
const NINE = Date.parse('2026-03-02T09:00:00Z');

function event(id: string, fromMinute: number, toMinute: number, isAllDay = false) {
  return {
    id,
    title: `Title of ${id}`,
    startAt: new Date(NINE + fromMinute * MINUTE).toISOString(),
    endAt: new Date(NINE + toMinute * MINUTE).toISOString(),
    isAllDay,
  };
}

let log: string[];
// Collects warnings and errors in one list, in order, so that a test can compare the exact
// messages.
beforeEach(() => {
  log = [];
  const note = (line: string) => void log.push(line);
  const spies = [
    vi.spyOn(console, 'warn').mockImplementation(note),
    vi.spyOn(console, 'error').mockImplementation(note),
  ];
  onTestFinished(() => spies.forEach((spy) => spy.mockRestore()));
});

/**
 * An event without an entry has no attendees, but the organiser is still returned for it.
 */
function calendarOf(
  events: ReturnType<typeof event>[],
  attendees: Record<string, string[]>,
): CalendarReads {
  return {
    listToday: vi.fn(() => Promise.resolve(events)),
    attendeeNamesForEvent: (id) => Promise.resolve(attendees[id] ?? []),
    organizerEmailForEvent: () => Promise.resolve('Tom.Reed@example.com'),
  };
}

test('picks the meeting that started last, and includes its organiser', async () => {
  const events = [
    event('day', -540, 900, true),
    event('ended', -30, 0),
    event('long', -60, 60),
    event('now', 0, 30),
    event('next', 30, 60),
  ];
  // Two timed events are in progress, and the later start wins over the one from an hour before.
  // The reversed name is turned round, its lower-case duplicate is dropped, and the bare address
  // adds no name.
  const calendar = calendarOf(events, { now: ['Berg, Anna', 'x@example.com', 'anna berg'] });
  expect(await resolveCurrentAttendeeNames(calendar, NINE)).toEqual(['Anna Berg', 'Tom Reed']);
  expect(log).toEqual([]);
});

test('distinguishes a failing calendar from an unplanned call, and never holds up a window', async () => {
  const events = [event('now', 0, 30)];
  const noOrganizer = { organizerEmailForEvent: () => Promise.reject(new Error('busy')) };
  const failing = { listToday: () => Promise.reject(new Error('locked')) };
  const calendar = calendarOf(events, { now: [] });
  expect(await resolveCurrentAttendeeNames(calendar, NINE - 1)).toEqual([]);
  expect(await resolveCurrentAttendeeNames({ ...calendar, ...noOrganizer }, NINE)).toEqual([]);
  expect(await resolveCurrentAttendeeNames({ ...calendar, ...failing }, NINE)).toEqual([]);
  // The second call accounts for two messages: the organiser can't be read, and then no name is
  // left.
  expect(log).toEqual([
    '[AttendeeSeed] no calendar event live at 2026-03-02T08:59:59.999Z — roster seeding off for this capture (ad-hoc meeting?)',
    '[AttendeeSeed] organiser read failed for now — roster may be short one name: busy',
    '[AttendeeSeed] event now ("Title of now") matched but yielded ZERO attendee names (0 raw) — the Outlook attendee read is broken, roster seeding off',
    '[AttendeeSeed] calendar read FAILED — roster seeding off: locked',
  ]);
});

test('reads the calendar until the meeting has people', async () => {
  const calendar = calendarOf([event('now', 2, 30)], { now: ['Anna Berg'] });
  const seeder = createAttendeeSeeder(calendar);
  const reads = () => vi.mocked(calendar.listToday).mock.calls.length;

  // Both calls come before the read settles, when isEmpty is still false, so the second shares the
  // first attempt despite being 90 seconds later.
  expect(await Promise.all([seeder('m1', NINE), seeder('m1', NINE + 90_000)])).toEqual([[], []]);
  expect(reads()).toBe(1);
  expect(await seeder('m1', NINE + 59_999)).toEqual([]);
  expect(reads()).toBe(1);
  expect(await seeder('m1', NINE + 2 * MINUTE)).toEqual(['Anna Berg', 'Tom Reed']);
  // The event ended an hour ago, but it wasn't nearly over at the first attempt, so its names
  // never become outdated for this meeting.
  expect(await seeder('m1', NINE + 90 * MINUTE)).toEqual(['Anna Berg', 'Tom Reed']);
  expect(reads()).toBe(2);
  expect(await seeder('m2', NINE + 90 * MINUTE)).toEqual([]);
  expect(reads()).toBe(3);
});

test('stops asking about an unplanned call after fifteen attempts', async () => {
  const calendar = calendarOf([], {});
  const seeder = createAttendeeSeeder(calendar);
  // Awaiting each call lets isEmpty be set before the next one. The calls are exactly 60,000 ms
  // apart, which is enough for a retry until the attempt number reaches 15.
  for (let minute = 0; minute < 20; minute += 1) await seeder('m1', NINE + minute * MINUTE);
  expect(calendar.listToday).toHaveBeenCalledTimes(15);
});

test('what is read when a capture starts belongs to its first meeting', async () => {
  const calendar = calendarOf([event('now', 0, 90)], { now: ['Anna Berg'] });
  const seeder = createAttendeeSeeder(calendar);
  await seeder('earlier', NINE);
  void seeder(undefined, NINE);
  // The read-ahead is 30 seconds old and has no meeting yet, so this meeting takes it over instead
  // of reading again.
  expect(await seeder('m1', NINE + 30_000)).toEqual(['Anna Berg', 'Tom Reed']);
  await seeder('m1', NINE + 60 * MINUTE);
  expect(calendar.listToday).toHaveBeenCalledTimes(2);
  void seeder(undefined, NINE + 60 * MINUTE);
  // This read-ahead is 20 minutes old, past the 60-second limit, so the meeting starts its own
  // read, the fourth.
  await seeder('m2', NINE + 80 * MINUTE);
  expect(calendar.listToday).toHaveBeenCalledTimes(4);
});

test('a capture that starts as a meeting ends gets the people of the next one', async () => {
  const calendar = calendarOf([event('now', 0, 60), event('next', 60, 90)], {
    now: ['Anna Berg'],
    next: ['Bo Li'],
  });
  const seeder = createAttendeeSeeder(calendar);
  const at = async (minute: number) => (await seeder('m1', NINE + minute * MINUTE))[0];
  // The first read, at 58, marks the names as outdated from minute 60. At 59.5 they are still
  // reused, and at 60 the second read finds the next event. That one is measured against the first
  // attempt, at 58, and has 32 minutes left, so no third read follows.
  expect([await at(58), await at(59.5), await at(60), await at(89)]).toEqual([
    'Anna Berg',
    'Anna Berg',
    'Bo Li',
    'Bo Li',
  ]);
  // If no meeting follows, the current one goes on. The same holds if the engineer has been in it for
  // longer.
  expect([await at(95), await at(200)]).toEqual(['Bo Li', 'Bo Li']);
  expect(calendar.listToday).toHaveBeenCalledTimes(2);
});

test('a meeting that runs over keeps its people if no other follows', async () => {
  const calendar = calendarOf([event('now', 0, 60)], { now: ['Anna Berg'] });
  const seeder = createAttendeeSeeder(calendar);
  for (const minute of [55, 60, 61, 75]) {
    expect(await seeder('m1', NINE + minute * MINUTE)).toEqual(['Anna Berg', 'Tom Reed']);
  }
  // The read at 60 finds no event and falls back on the former names. It sets no new outdated time
  // and isn't empty, so 61 and 75 cause no further read.
  expect(calendar.listToday).toHaveBeenCalledTimes(2);
});
