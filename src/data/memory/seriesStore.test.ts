/*
 * Saves meetings to an in-memory database and looks up what came before several start times.
 * Insertion order matters, because later saves win ties and the expected seq counts the stored
 * records.
 */
import { expect, it } from 'vitest';

import type { MeetingId } from '../../shared/ids.ts';
import { openDatabase } from './database.ts';
import { createLocalStore } from './localStore.ts';
import { getPriorSeriesInstance, saveMeetingSeriesInstance } from './seriesStore.ts';

it('finds the last time that a series met before a given start', async () => {
  const store = createLocalStore(openDatabase(':memory:'));
  const save = (meetingId: MeetingId, day: string, seriesMasterId = 'weekly') =>
    saveMeetingSeriesInstance(store, 'u', {
      meetingId,
      title: `Weekly ${day}`,
      seriesMasterId,
      startedAt: `2026-06-${day}T10:00:00.000Z`,
    });
  const prior = (day: string) =>
    getPriorSeriesInstance(store, 'weekly', `2026-06-${day}T10:00:00.000Z`);
  expect(prior('30')).toBeNull();
  // Both start at the same time, so the higher seq decides between them.
  await save('week 2', '08');
  await save('week 2 again', '08');
  await save('week 1', '01');
  await save('week 3', '15');
  await save('other', '09', 'monthly');
  // Blank meeting and series ids aren't stored, so they use up no seq.
  await save(' ', '10');
  await save('no series', '10', '   ');
  const untitled = { meetingId: 'x', seriesMasterId: 'weekly', startedAt: '2026-06-12' };
  store.append({ recordType: 'meeting_series_instance', userId: 'u', payload: untitled });
  await save('damaged', '14');
  // Broken JSON must neither make the query throw nor hide the older match.
  store.db.exec(`UPDATE memory_records SET payload = '{"meetingId' WHERE payload LIKE '%damaged%'`);
  expect(prior('15')).toEqual({
    meetingId: 'week 2 again',
    title: 'Weekly 08',
    seriesMasterId: 'weekly',
    startedAt: '2026-06-08T10:00:00.000Z',
    seq: 2,
  });
  // The start must be strictly earlier, so week 1 doesn't find itself.
  expect(prior('01')).toBeNull();
});
