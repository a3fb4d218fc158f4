/*
 * Checks the way from a point in time to the briefings due: which day is briefed, which of its
 * meetings are listed, which earlier meeting counts as the predecessor, and when a stored briefing
 * is outdated. Tests that depend on local time set the TZ variable themselves, and afterEach puts
 * it back. Those that need a memory open a database of their own that never touches the disk.
 */
import { afterEach, expect, test } from 'vitest';

import { keepContextNote } from '../../core/meetings/contextNotes.ts';
import { openDatabase } from '../../data/memory/database.ts';
import { createLocalStore } from '../../data/memory/localStore.ts';
import { saveMeetingSeriesInstance } from '../../data/memory/seriesStore.ts';
import { toCalendarEvent } from '../../data/outlookBridge/calendarEvent.ts';
import { asMeetingId, type MeetingId } from '../../shared/ids.ts';
import { localMidnight, toLocalISO } from '../../shared/localTime.ts';
import { listBriefingEvents } from './briefingEvents.ts';
import { isOutdated } from './makeBriefing.ts';
import { localPriorInstanceProvider } from './priorInstance.ts';
import { briefingDayOffset, resolveBriefingWindow } from './referenceDay.ts';

const zoneBefore = process.env['TZ'];
afterEach(() => {
  // Deleted rather than assigned, since process.env would turn undefined into the text
  // 'undefined'.
  if (zoneBefore === undefined) delete process.env['TZ'];
  else process.env['TZ'] = zoneBefore;
});

// Weekdays count from 0 for Sunday, as getDay does. The rows pin the change between 17 and 18
// o'clock and the jump over the weekend: Friday at 18 gives 3, which is Monday, and so does Sunday
// at 23 with 1.
test.each([
  ['Tuesday at 2', 2, 2, 0],
  ['Tuesday at 17', 17, 2, 0],
  ['Thursday at 18', 18, 4, 1],
  ['Friday at 17', 17, 5, 0],
  ['Friday at 18', 18, 5, 3],
  ['Saturday at 0', 0, 6, 2],
  ['Sunday at 23', 23, 0, 1],
])('on %s, the briefed day is the right number of days ahead', (_name, hour, weekday, offset) => {
  expect(briefingDayOffset(hour, weekday)).toBe(offset);
});

/**
 * The fields in more come last and so override the defaults.
 */
const event = (id: string, start: Date, end: Date, more = {}) =>
  toCalendarEvent({
    id,
    title: `Meeting ${id}`,
    start,
    end,
    isAllDay: false,
    seriesMasterId: null,
    body: '',
    ...more,
  });

// In each of these time zones, the clocks change between the Friday evening and the Monday.
test.each([
  ['Australia/Sydney', '2026-10-02T19:00:00', '2026-10-05T09:30:00+11:00'],
  ['America/New_York', '2026-10-30T19:00:00', '2026-11-02T09:30:00-05:00'],
])('in %s, Monday’s meetings are briefed on Friday evening', async (zone, now, monday) => {
  // Has to come before the next line: the text in now has no offset and is read as local time.
  process.env['TZ'] = zone;
  const evening = new Date(now);
  const [event] = await listBriefingEvents(
    {
      async listRange(from, to) {
        // Counting in steps of 24 hours would go wrong here: in New York, 72 hours after Friday's
        // midnight it is still Sunday, 23:00.
        const [start, end] = [localMidnight(evening, from), localMidnight(evening, to)];
        // The range has to run from Monday's midnight to Tuesday's, with no part of the weekend in
        // it.
        expect([start.getDay(), end.getDay()]).toEqual([1, 2]);
        const at = new Date(start.getFullYear(), start.getMonth(), start.getDate(), 9, 30);
        return [toCalendarEvent({ ...BLANK, start: at, end })];
      },
    },
    resolveBriefingWindow(evening),
    { now: evening },
  );
  // Carries the offset of the Monday, not of the evening: +11:00 in Sydney, where the Friday is
  // still at +10:00.
  expect(event?.scheduledAt).toBe(monday);
});

/**
 * May stand below the test that uses it, as test bodies run only after the module has been loaded.
 */
const BLANK = { id: ' ', title: 'Sync', isAllDay: false, seriesMasterId: null, body: '' };

test('meetings that are over or last all day are left out, the rest are sorted by start', async () => {
  const now = new Date(2026, 5, 1, 12, 51);
  const at = (hour: number, minute = 0) => new Date(2026, 5, 1, hour, minute);
  // Out of order on purpose. One meeting ends at exactly 12:51, the moment of now, and counts as
  // over; one that began at 12:30 is still on and stays. An end that can't be read doesn't remove
  // a meeting either.
  const events = [
    event('late', at(16), at(17)),
    event('over', at(12), at(12, 51)),
    event('all day', at(0), at(24), { isAllDay: true }),
    event('on', at(12, 30), at(13), { body: 'x'.repeat(2500) }),
    { ...event('unreadable', at(14), at(15)), endAt: 'some time' },
    event('', at(15), at(16)),
  ];
  const list = (limit?: number) =>
    listBriefingEvents({ listRange: async () => events }, resolveBriefingWindow(now), {
      now,
      ...(limit === undefined ? {} : { limit }),
    });
  // In order of their starts: 12:30, 14:00, 15:00 and 16:00.
  expect((await list()).map(({ id }) => id)).toEqual([
    'on',
    'unreadable',
    `Meeting @${at(15).toISOString()}`,
    'late',
  ]);
  expect(await list(1)).toHaveLength(1);
});

test.each(['Australia/Sydney', 'America/New_York'])(
  'in %s, a meeting’s predecessor is the one before it, even on the same day, and never itself',
  async (zone) => {
    process.env['TZ'] = zone;
    const store = createLocalStore(openDatabase(':memory:'));
    const provider = localPriorInstanceProvider(store);
    const at = (hour: number) => new Date(2026, 9, 5, hour);
    // Two meetings of one series on the same day. Their starts are stored in UTC but asked for in
    // local time: 9 o'clock in Sydney is kept as 22:00 of the day before, so comparing the texts
    // instead of the instants would pick wrongly.
    for (const hour of [9, 14]) {
      await saveMeetingSeriesInstance(store, 'u', {
        meetingId: asMeetingId(`${hour}`),
        title: `At ${hour}`,
        seriesMasterId: 's',
        startedAt: at(hour).toISOString(),
      });
    }
    const priorOf = (hour: number) =>
      provider.forEvent({ seriesMasterId: 's', scheduledAt: toLocalISO(at(hour)) });
    // The predecessor must have started strictly earlier. The meeting at 9 therefore has none, the
    // one at 14 gets the one at 9 and not itself, and a time with no stored meeting, 16, gets the
    // latest before it.
    expect([await priorOf(9), await priorOf(14), await priorOf(16)]).toMatchObject([
      null,
      { title: 'At 9', startedAt: expect.stringMatching(/^2026-10-05T09:00:00[+-]/) },
      { title: 'At 14' },
    ]);
  },
);

test('a stored briefing is outdated once something about the last meeting is corrected', async () => {
  const store = createLocalStore(openDatabase(':memory:'));
  const startedAt = '2026-10-05T09:00:00.000Z';
  const instance = {
    meetingId: 'm' as const,
    title: 'Sync',
    seriesMasterId: 's',
    startedAt,
  };
  await saveMeetingSeriesInstance(store, 'u', instance);
  // One millisecond back, so that a correction kept within the same millisecond still comes after
  // the briefing.
  const kept = { bullets: null, generatedAt: new Date(Date.now() - 1).toISOString() };
  // Looks up the predecessor afresh on each call, so that notes kept in between are seen.
  const isKeptOutdated = async () => {
    const event = { title: 'Sync', seriesMasterId: 's', scheduledAt: '2026-10-06T09:00:00.000Z' };
    return isOutdated(kept, event, await localPriorInstanceProvider(store).forEvent(event));
  };
  const correct = async (sourceMeetingId: MeetingId) => {
    const note = { kind: 'correction', section: 'user', content: 'It is Priya.', sourceMeetingId };
    keepContextNote(note, { store, userId: 'u' });
  };
  // A correction from a different meeting comes first and must change nothing. In the reverse
  // order, the note on 'm' would already have made the briefing outdated.
  await correct('another');
  expect(await isKeptOutdated()).toBe(false);
  await correct('m');
  expect(await isKeptOutdated()).toBe(true);
});
