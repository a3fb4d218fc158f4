/*
 * Checks that a meeting is dated by its local day, and by when it took place rather than when it
 * was written up. The same archive is read in two time zones.
 */
import { afterEach, expect, test } from 'vitest';

import { buildIndex } from './meetingIndex.ts';
import { searchTranscriptImpl } from './searchTranscript.ts';
import { newTestArchive } from './testArchive.ts';

const zoneBefore = process.env['TZ'];
afterEach(() => {
  // Assigning `undefined` would store the text "undefined", so a variable that wasn't set has to
  // be deleted.
  if (zoneBefore === undefined) delete process.env['TZ'];
  else process.env['TZ'] = zoneBefore;
});

test('a meeting is dated by the day on which the engineer had it', async () => {
  process.env['TZ'] = 'Australia/Sydney';
  const { deps, analyse, inSeries, say } = newTestArchive();
  // This is 09:00 on Monday 1 June in Sydney, but 19:00 on Sunday 31 May in New York.
  const nineOnMonday = '2026-05-31T23:00:00.000Z';
  await analyse('analysed', {}, nineOnMonday);
  await analyse('ofSeries', {}, '2026-06-05T00:00:00.000Z');
  await inSeries('ofSeries', 'Sync', nineOnMonday);
  await analyse('misdated', {}, nineOnMonday);
  // This start can't be parsed, so the date comes from the analysis instead.
  await inSeries('misdated', 'Sync', 'this morning');
  await say('heard', nineOnMonday, ['Ana: hello']);
  await say('writtenUpLater', nineOnMonday, ['Ana: hello']);
  await analyse('writtenUpLater', {}, '2026-06-05T00:00:00.000Z');
  // Four dates for five meetings: "heard" has neither an analysis nor cards, so it isn't in the
  // index.
  expect((await buildIndex(deps)).map(({ date }) => date)).toEqual(Array(4).fill('2026-06-01'));
  const monday = { speaker: 'Ana', dateFrom: '2026-06-01', dateTo: '2026-06-01' };
  expect((await searchTranscriptImpl(monday, deps)).text).toContain('- [2026-06-01] Meeting on');
  process.env['TZ'] = 'America/New_York';
  expect((await buildIndex(deps)).map(({ date }) => date)).toEqual(Array(4).fill('2026-05-31'));
});
