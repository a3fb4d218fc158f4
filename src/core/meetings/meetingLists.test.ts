/*
 * Tests the texts of two lists, recent meetings and action items, with their order, limits and
 * date filters. Whole lines are compared, so a change of wording or spacing shows up here. Each
 * test keeps adding to its own archive, so later counts include what was added earlier.
 */
import { expect, test } from 'vitest';

import { asMeetingId } from '../../shared/ids.ts';
import { listActionItemsImpl } from './actionItems.ts';
import { listRecentMeetingsImpl } from './recentMeetings.ts';
import { newTestArchive } from './testArchive.ts';

test('lists the newest meetings with their people and topics', async () => {
  const { deps, analyse, inSeries, addCard, say } = newTestArchive();
  expect((await listRecentMeetingsImpl({}, deps)).text).toBe(
    'No meetings found in the local archive yet.',
  );
  // Makes 18 meetings, more than the default limit of 15, with summaries that are longer than the
  // 140 characters shown.
  for (let n = 10; n < 28; n += 1) {
    await analyse(asMeetingId(`m${n}`), { summary: 'x'.repeat(150) }, `2026-05-${n}T11:00:00.000Z`);
  }
  // The blank topic must not be listed, and the calendar's start on 3 June decides the date.
  await analyse('new', { shortSummary: 'In short', topics: [{ name: 'Orders' }, { name: ' ' }] });
  await inSeries('new', 'Sync', '2026-06-03T11:00:00.000Z');
  await say('new', '2026-06-03T11:00:00.000Z', ['Mira: hello', 'Ana: hello', 'Mira: yes']);
  await addCard('undated', { title: 'card' });
  // The fraction is dropped, so 2.7 gives two meetings.
  const { text, resultCount } = await listRecentMeetingsImpl({ limit: 2.7 }, deps);
  expect(resultCount).toBe(2);
  expect(text.split('\n').slice(1)).toEqual([
    '- [2026-06-03] Sync (meetingId: new)',
    '  people: Mira, Ana',
    '  topics: Orders',
    '  In short',
    '- [2026-05-27] Meeting on 2026-05-27 (meetingId: m27)',
    `  ${'x'.repeat(140)}`,
  ]);
  // None of these is a usable limit, not even a number written as text, so 15 of the 20 meetings
  // are listed.
  for (const limit of [undefined, 0, -3, '4', Number.NaN]) {
    expect(await listRecentMeetingsImpl({ limit }, deps)).toMatchObject({ resultCount: 15 });
  }
  // A meeting without a date isn't removed by a date filter, and it comes last.
  const ofMay = await listRecentMeetingsImpl({ dateTo: '2026-05-10' }, deps);
  expect(ofMay.text.match(/meetingId: \w+/g)).toEqual(['meetingId: m10', 'meetingId: undated']);
});

test('lists action items, the engineer’s own first', async () => {
  const { deps, analyse } = newTestArchive();
  const items = (...owners: string[]) => owners.map((owner) => ({ action: 'do', owner }));
  // "WIM" counts as Wim Aas despite its case and the other name beside it. "Wimke" only begins the
  // same way and must not count.
  await analyse('old', { actions: items('Ana, WIM', 'Wimke') }, '2026-05-01T11:00:00.000Z');
  const theirs = { action: ' watch ', owner: 'Ana', affectsUser: true, deadline: 'Friday' };
  // The blank action isn't counted, so three items here and two in the old meeting make five.
  await analyse('new', { actions: [...items('Bea', 'Wim Aas'), theirs, { action: ' ' }] });
  const named = await listActionItemsImpl({}, { ...deps, userName: 'Wim Aas' });
  const [head, ...lines] = named.text.split('\n');
  expect(head).toMatch(/^5 action item\(s\) across your meetings; the 2 you OWN \(⭐ YOURS\)/);
  expect(lines).toEqual([
    '- [2026-06-01] Meeting on 2026-06-01 — do (owner: Wim Aas) ⭐ YOURS (meetingId: new)',
    '- [2026-05-01] Meeting on 2026-05-01 — do (owner: Ana, WIM) ⭐ YOURS (meetingId: old)',
    '- [2026-06-01] Meeting on 2026-06-01 — watch (owner: Ana) [due: Friday] ⚑ affects you (meetingId: new)',
    '- [2026-06-01] Meeting on 2026-06-01 — do (owner: Bea) (meetingId: new)',
    '- [2026-05-01] Meeting on 2026-05-01 — do (owner: Wimke) (meetingId: old)',
  ]);
  const unnamed = await listActionItemsImpl({ dateFrom: '2026-06-01' }, deps);
  expect(unnamed.text).toMatch(
    /^3 action item\(s\) across your meetings, items that affect you first\. "owner"/,
  );
  expect(unnamed.text).not.toContain('⭐');

  // These 25 items and the five from before make 30, of which 20 are shown.
  await analyse('many', { actions: items(...Array<string>(25).fill('Ana')) });
  const many = await listActionItemsImpl({}, deps);
  expect(many.resultCount).toBe(20);
  expect(many.text).toContain('Showing 20 of 30 — narrow with dateFrom/dateTo to see the rest.');
});
