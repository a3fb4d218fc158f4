/*
 * Checks which meeting is announced around its start, and that the sample meeting is recognised by
 * more than its title.
 */
import { expect, test } from 'vitest';

import type { BriefingFeedItem, ScheduledMeeting } from '../../../src/agent/briefing/feed.ts';
import { currentMeeting, startingSoon } from './currentMeeting.ts';

test.each([
  ['09:40', undefined],
  ['09:57', 'Orders starts in 3 minutes'],
  ['10:00', 'Orders starts now'],
  ['10:04', 'Orders began 4 minutes ago'],
  ['10:09', 'Refunds starts in 6 minutes'],
  ['10:30', undefined],
])('at %s, the start form says: %s', (time, words) => {
  const at = (clock: string) => `2026-01-05T${clock}:00.000Z`;
  // At 10:04 both meetings are in range, 4 minutes ago and 11 minutes ahead, and the nearer one
  // wins. At 10:09 Orders is past the 5 minutes for latecomers.
  const day = [
    { title: 'Orders', scheduledAt: at('10:00') },
    { title: 'Refunds', scheduledAt: at('10:15') },
  ] as unknown as BriefingFeedItem[];
  expect(startingSoon(day, Date.parse(at(time)))).toBe(words);
});

test('a real meeting isn’t taken for the sample, which the stand-in’s calendar always has', () => {
  const scheduledAt = '2026-01-05T10:00:00.000Z';
  // Both events share their title, so only the series id in front of `::` can tell them apart.
  const nameOf = (id: string) => {
    const event = { id: `${id}::${scheduledAt}`, title: 'Order service', scheduledAt };
    return currentMeeting([event] as ScheduledMeeting[], Date.parse(scheduledAt))?.title;
  };
  expect([nameOf('4101'), nameOf('17')]).toEqual([undefined, 'Order service']);
});
