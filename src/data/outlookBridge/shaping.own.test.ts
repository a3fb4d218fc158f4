/*
 * Checks the calendar payload that a model reads, and the conversion of hours ahead into whole
 * days. The expected times depend on the process's time zone, which one test sets and the hook
 * restores.
 */
import { afterEach, expect, test } from 'vitest';

import { hoursToDayWindow, shapeUpcomingMeetings } from './shaping.ts';

const zoneBefore = process.env['TZ'];
afterEach(() => {
  if (zoneBefore === undefined) delete process.env['TZ'];
  else process.env['TZ'] = zoneBefore;
});

test('a model reads meetings in the engineer’s local time', () => {
  // Sydney is at UTC+10 on these dates, so both the current time and the meeting fall on a later
  // local day than in UTC.
  process.env['TZ'] = 'Australia/Sydney';
  const event = {
    title: 'Sync',
    startAt: '2026-05-31T23:00:00.000Z',
    endAt: '2026-06-01T00:00:00.000Z',
    isAllDay: false,
    isOnlineMeeting: false,
    onlineMeetingUrl: null,
    seriesMasterId: '7',
    organizerEmail: null,
    bodyPreview: 'x'.repeat(500),
  };
  const events = Array<typeof event>(60).fill(event);
  const payload = shapeUpcomingMeetings(events, new Date('2026-05-30T14:30:00.000Z'), 1);
  // Comparing the text also fixes the order of the fields.
  expect(JSON.stringify(payload)).toBe(
    JSON.stringify({
      asOf: { date: '2026-05-31', dayOfWeek: 'Sunday', localTime: '2026-05-31T00:30:00+10:00' },
      events: [
        {
          title: 'Sync',
          dayOfWeek: 'Monday',
          startAt: '2026-06-01T09:00:00+10:00',
          endAt: '2026-06-01T10:00:00+10:00',
          isAllDay: false,
          isOnlineMeeting: false,
          onlineMeetingUrl: null,
          isRecurring: true,
          organizerEmail: null,
          preview: 'x'.repeat(200),
        },
      ],
    }),
  );
  // Without a limit, 50 of the 60 events remain. A limit of -1 has to count as 0, because slice(0,
  // -1) would keep 59.
  const counts = [undefined, 0, -1].map(
    (limit) => shapeUpcomingMeetings(events, new Date(), limit).events.length,
  );
  expect(counts).toEqual([50, 0, 0]);
});

// The text "24" is not a number, so it gets the default of 168 hours, or 7 days.
test.each([
  [0.5, 1],
  [24, 1],
  [25, 2],
  [168, 7],
  [0, 7],
  [-3, 7],
  ['24', 7],
])('%j hours ahead are within %i days', (hours, endDays) => {
  expect(hoursToDayWindow(hours)).toEqual({ startDays: 0, endDays });
});
