/*
 * Seeds two memories side by side from the same test world, writes to one of them and checks that
 * the other is unaffected and holds the expected history.
 */
import { expect, test } from 'vitest';

import { getMeetingAnalysis } from '../../data/memory/analysisStore.ts';
import { getProjectMemory } from '../../data/memory/projectMemory.ts';
import { createTranscriptStore } from '../../data/memory/transcriptStore.ts';
import { seedTestWorldStore } from './seedTestWorld.ts';

const NOW = '2026-10-12T07:00:00.000Z';
const REVIEW = 'tw-design-review-0929';

test('each run starts from the same known history, and none sees what another one notes', async () => {
  const [one, other] = await Promise.all(
    [1, 2].map(() => seedTestWorldStore({ userId: 'mira', now: NOW })),
  );
  const note = one!.store.append({ recordType: 'note', userId: 'mira' });
  // Seeding moves the clock through the times of the meetings and notes, so this shows that it
  // ended at `now`.
  expect(note.createdAt).toBe(NOW);
  expect(one!.store.count().total).toBe(other!.store.count().total + 1);
  expect(getMeetingAnalysis(other!.store, REVIEW)?.analysis.shortSummary).toContain('accent gold');
  const [first, second] = await createTranscriptStore(other!.db).getFinalSegments(REVIEW);
  // Lines are dated by their index, so the first two are one step of 20 seconds apart.
  expect(Date.parse(second!.timestamp) - Date.parse(first!.timestamp)).toBe(20_000);
  expect(getProjectMemory(other!.store).sections.team).toHaveLength(1);
});
