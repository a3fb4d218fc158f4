/*
 * Runs getUpcomingMeetingsImpl against the real calendar service, with answerScript replying in
 * Outlook's place, and against a reader that fails. Covered are the limit, the cap on the range
 * and the wording of errors.
 */
import { expect, test } from 'vitest';

import { answerScript } from '../../../standins/calendar/answerScript.ts';
import { createCalendarService } from '../../data/outlookBridge/calendarService.ts';
import { asRecord, parseJson, recordsOf } from '../../shared/input.ts';
import { toLocalISO } from '../../shared/localTime.ts';
import { getUpcomingMeetingsImpl } from './calendarTool.ts';

test('meetings include the time from which they are seen, and as many as were requested are listed', async () => {
  const calendar = createCalendarService({ runScript: async (script) => answerScript(script) });
  // Fixed once, so that `asOf` can be compared exactly.
  const now = new Date();
  const week = await getUpcomingMeetingsImpl({ limit: 'all' }, calendar, () => now);
  const shown = asRecord(parseJson(week.text));
  expect(asRecord(shown['asOf'])['localTime']).toBe(toLocalISO(now));
  expect(week.resultCount).toBe(recordsOf(shown['events']).length);
  // With two or fewer meetings, the slice below would prove nothing about the limit.
  expect(week.resultCount).toBeGreaterThan(2);
  // A limit of 2.5 has to act as 2.
  const two = await getUpcomingMeetingsImpl({ limit: 2.5, rangeHours: 168 }, calendar, () => now);
  expect(recordsOf(asRecord(parseJson(two.text))['events'])).toEqual(
    recordsOf(shown['events']).slice(0, 2),
  );
});

// The first message also says "not running", yet the missing permission must win.
test.each([
  [
    'Not authorized to send Apple events; Outlook is not running (-1743)',
    'OUTLOOK_PERMISSION_REQUIRED',
  ],
  ['Application isn’t running. (-600)', 'OUTLOOK_NOT_RUNNING'],
  ['execution error in calendar “Private”', 'CALENDAR_ERROR'],
])('rewords "%s" for the model', async (message, errorCode) => {
  const listRange = () => Promise.reject(new Error(message));
  const result = await getUpcomingMeetingsImpl({}, { listRange });
  expect(result).toMatchObject({ ok: false, errorCode });
  // These are the first words of the texts in FAILURES; none of the raw messages starts with them.
  expect(result.text).toMatch(/^(Grant|Open|Failed)/);
});

test('series never end, but nobody has to wait for all of it', async () => {
  const calendar = createCalendarService({ runScript: async (script) => answerScript(script) });
  // The limit is too high to cut anything, so only the cap of 366 days keeps the count low.
  const args = { rangeHours: 1e9, limit: 1e9 };
  expect((await getUpcomingMeetingsImpl(args, calendar)).resultCount).toBeLessThan(400);
});
