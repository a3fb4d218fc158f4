import { expect, test } from 'vitest';

import { resolveCaptureStartBriefContext, selectBriefEvent } from './briefEvent.ts';

const NOW = Date.parse('2026-08-10T09:00:00Z');

/** Minutes from now. */
const event = (title: string, from: number, to: number, isAllDay = false) => ({
  title,
  isAllDay,
  startAt: new Date(NOW + from * 60_000).toISOString(),
  endAt: new Date(NOW + to * 60_000).toISOString(),
});
const unreadable = { title: 'odd', isAllDay: false, startAt: 'soon', endAt: 'later' };

test.each([
  [[event('next', 5, 30), event('now', -30, 10)], 'now'],
  [[event('nearly over', -59, 1), event('next', 1, 31)], 'next'],
  [[event('nearly over', -59, 1)], 'nearly over'],
  [[event('short', -1, 4), event('next', 4, 34)], 'short'],
  [[event('long', -60, 60), event('late', -5, 60), event('same', -5, 60)], 'late'],
  [[event('later', 15, 30), event('sooner', 10, 30)], 'sooner'],
  [[event('just now', 0, 30), event('over', -30, 0)], 'just now'],
  [[event('in a quarter', 15, 30)], 'in a quarter'],
  [[event('too far', 15.001, 30), event('over', -30, 0), unreadable], undefined],
  [[event('holiday', -60, 600, true)], undefined],
])('of the events %j, picks %s', (events, title) => {
  expect(selectBriefEvent(events, NOW)?.title).toBe(title);
});

test('without a readable calendar there is no brief, without attendees a shorter one', async () => {
  const fails = () => Promise.reject(new Error('Outlook is not running'));
  const attendeeNamesForEvent = async () => ['Berg, Ana', 'ana@x.example', 'Ana Berg'];
  const none = await resolveCaptureStartBriefContext(
    { listToday: fails, attendeeNamesForEvent },
    NOW,
  );
  expect(none).toBeUndefined();
  const listToday = async () => [
    { id: '1', bodyPreview: 'Notes', ...event('now', -1, 1) } as never,
  ];
  const names = async (calendar: Parameters<typeof resolveCaptureStartBriefContext>[0]) =>
    (await resolveCaptureStartBriefContext(calendar, NOW))?.attendeeNames;
  expect(await names({ listToday, attendeeNamesForEvent })).toEqual(['Ana Berg']);
  expect(await names({ listToday, attendeeNamesForEvent: fails })).toEqual([]);
});
