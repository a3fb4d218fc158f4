import { afterEach, beforeEach, expect, it, type MockInstance, vi } from 'vitest';

import { createCalendarService } from './calendarService.ts';
import { RECORD_SEP, UNIT_SEP } from './scripts.ts';

let logged: MockInstance<typeof console.error>;
beforeEach(() => {
  logged = vi.spyOn(console, 'error').mockReturnValue();
});
afterEach(() => vi.restoreAllMocks());

const NOW = new Date(2026, 5, 1, 15, 30);

function record(...fields: (string | number)[]): string {
  return fields.join(UNIT_SEP) + RECORD_SEP;
}

/** An hour on the given day in June. Anything after it is added to the event's text. */
function event(
  id: number,
  title: string,
  day: number,
  hour: number,
  text = '',
  allDay = 0,
): string {
  return record(id, title, 2026, 6, day, hour, 0, 0, 2026, 6, day, hour + 1, 0, 0, allDay, text);
}

const noDays = Array<number>(10).fill(0);
const noEnd = ['none', 0, 0, 0, 0];
const rule = [77, ' planning ', 0, 9, 30, 15, 'daily', 1, 2026, 1, 5];
const daily = record(...rule, ...noDays, ...noEnd, '');

/** A calendar whose client prints these strings, or fails with an error. */
function calendarOf(outputs: {
  list?: string | Error;
  masters?: string | Error;
  one?: string | Error;
}) {
  const scripts: string[] = [];
  const calendar = createCalendarService({
    now: () => NOW,
    async runScript(script) {
      scripts.push(script);
      const kind = script.includes('lookupId')
        ? 'one'
        : script.includes('recurring')
          ? 'masters'
          : 'list';
      const output = outputs[kind] ?? '';
      if (output instanceof Error) throw output;
      return `${output}\n`;
    },
  });
  return { calendar, scripts };
}

it('lists the client’s events and the occurrences that it leaves out, earliest first', async () => {
  const text = `${'x'.repeat(700)} https://acme.zoom.us/j/1 <https://teams.microsoft.com/l/meetup-join/a%20b>`;
  const list = [
    event(3, 'Review', 2, 14, text),
    event(1, 'Planning', 1, 8),
    event(2, '', 1, 12),
    record(9, 'cut off', 2026),
  ].join('');
  const { calendar, scripts } = calendarOf({ list, masters: daily });
  const events = await calendar.listRange(0.9, 2.2);
  expect(events.map(({ id, title }) => [id, title])).toEqual([
    ['1', 'Planning'],
    ['2', '(untitled event)'],
    [`77::${new Date(2026, 5, 2, 9, 30).toISOString()}`, ' planning '],
    ['3', 'Review'],
  ]);
  expect(events[3]).toEqual({
    id: '3',
    title: 'Review',
    startAt: new Date(2026, 5, 2, 14).toISOString(),
    endAt: new Date(2026, 5, 2, 15).toISOString(),
    isAllDay: false,
    isOnlineMeeting: true,
    onlineMeetingUrl: 'https://teams.microsoft.com/l/meetup-join/a%20b',
    seriesMasterId: null,
    attendeeEmails: [],
    organizerEmail: null,
    bodyPreview: 'x'.repeat(500),
    webLink: null,
  });
  expect(scripts[0]).toContain('midnight + (0 * days)');
  expect(scripts[0]).toContain('midnight + (2 * days)');
});

it('shows a meeting from two calendars once, but two with the same title on one day both', async () => {
  const list = [event(1, 'Sync', 1, 9), event(2, 'sync ', 1, 9), event(3, 'Sync', 1, 15)].join('');
  const { calendar } = calendarOf({ list });
  expect((await calendar.listToday()).map(({ id }) => id)).toEqual(['1', '3']);
});

it('shows the client’s events if the series can’t be read, and fails with the client’s own message', async () => {
  const { calendar } = calendarOf({ list: event(1, 'Sync', 1, 9), masters: new Error('slow') });
  expect(await calendar.listToday()).toHaveLength(1);
  expect(logged).toHaveBeenCalledWith('[OutlookBridge] recurrence expansion failed:', 'slow');
  const refused = calendarOf({ list: new Error('Not authorized (-1743)') });
  await expect(refused.calendar.freeBusy(7)).rejects.toThrow('-1743');
});

it('returns busy times without all-day events', async () => {
  const list = [event(1, 'a', 1, 9), event(2, 'b', 1, 9), event(3, 'c', 1, 0, '', 1)].join('');
  const nine = { startAt: new Date(2026, 5, 1, 9).toISOString() };
  expect(await calendarOf({ list }).calendar.freeBusy(1)).toMatchObject([nine, nine]);
});

it('reads the people in one event, or nobody if that fails', async () => {
  const { calendar, scripts } = calendarOf({ one: ['Ana', '', ' Bea '].join(UNIT_SEP) });
  expect(await calendar.attendeeNamesForEvent('12::2026-06-01T09:00:00.000Z')).toEqual([
    'Ana',
    'Bea',
  ]);
  expect(await calendar.organizerEmailForEvent('a"\\')).toContain('Ana');
  expect(scripts[0]).toContain('"12"');
  expect(scripts[1]).toContain(String.raw`set lookupId to "a\"\\"`);
  expect([await calendar.attendeeNamesForEvent(''), scripts.length]).toEqual([[], 2]);

  const broken = calendarOf({ one: new Error('gone') }).calendar;
  expect(await broken.attendeeNamesForEvent('12::x')).toEqual([]);
  expect(await broken.organizerEmailForEvent('12')).toBe('');
  expect(logged.mock.calls.flat()).toEqual([
    '[OutlookBridge] attendee read FAILED for event 12::x (lookup id 12): gone',
    '[OutlookBridge] organiser read FAILED for event 12: gone',
  ]);
});
