/*
 * Fills a local database with analysed meetings of several series, then looks up the latest
 * predecessor in all the series at once, 20 times over. Reports the 95th percentile of the longest
 * blocks. The look-ups go through the same store that the meetings were saved with.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { localPriorInstanceProvider } from '../../src/agent/briefing/priorInstance.ts';
import { saveMeetingAnalysis } from '../../src/data/memory/analysisStore.ts';
import { openDatabase } from '../../src/data/memory/database.ts';
import { createLocalStore } from '../../src/data/memory/localStore.ts';
import { saveMeetingSeriesInstance } from '../../src/data/memory/seriesStore.ts';
import { percentile } from '../../src/shared/figures.ts';
import { asMeetingId } from '../../src/shared/ids.ts';
import { seededRandom, WORDS } from '../memory/partition.ts';
import type { Report } from '../report.ts';
import { longestBlock } from '../shared/longestBlock.ts';

/**
 * The 1,000 meetings don't divide evenly among 15 series: the first ten get 67 each and the other
 * five get 66.
 */
const MEETINGS = 1_000;
const SERIES = 15;
const USER = 'mira';

/** How long the program is busy finding the previous meeting of each of a day's series. */
export async function benchPriorInstances(report: Report): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-bench-prior-'));
  const db = openDatabase(join(folder, 'store.db'));
  const store = createLocalStore(db);
  const random = seededRandom();
  // Favours the words at the start of the list, as real text favours a few common words. With a
  // list of 1,000, a random 0.5 gives 31.6 and so index 30, which means that about half of all
  // picks fall on the first 31 words.
  const words = (count: number): string =>
    Array.from({ length: count }, () => WORDS[Math.floor(WORDS.length ** random()) - 1]).join(' ');
  for (let n = 0; n < MEETINGS; n += 1) {
    const meetingId = asMeetingId(`meeting-${n}`);
    // Meetings start eight hours apart, so those of one series are 15 × 8 = 120 hours, or five
    // days, apart. Even the last one starts before the `scheduledAt` used in the look-up.
    await saveMeetingSeriesInstance(store, USER, {
      meetingId,
      title: 'Refinement',
      seriesMasterId: `series-${n % SERIES}`,
      startedAt: new Date(Date.UTC(2025, 0, 1) + n * 8 * 3_600_000).toISOString(),
    });
    await saveMeetingAnalysis(store, USER, meetingId, {
      summary: words(80),
      shortSummary: words(12),
      decisions: Array.from({ length: 6 }, () => ({ decision: words(12), context: words(20) })),
      actions: Array.from({ length: 6 }, () => ({ action: words(12), context: words(20) })),
      topics: Array.from({ length: 5 }, () => ({ name: words(3), summary: words(20) })),
      openQuestions: [{ text: words(12) }],
      nextSteps: [],
    });
  }
  const provider = localPriorInstanceProvider(store);
  const find = async (): Promise<void> => {
    const found = await Promise.all(
      Array.from({ length: SERIES }, (_, n) =>
        provider.forEvent({
          seriesMasterId: `series-${n}`,
          scheduledAt: '2030-01-01T09:00:00+10:00',
        }),
      ),
    );
    // The decisions come from the saved analysis, so this also catches a meeting found without
    // one. A failed look-up would otherwise count as a fast one.
    if (found.some((prior) => !prior?.decisions)) throw new Error('A predecessor was not found');
  };
  const blocks: number[] = [];
  for (let n = 0; n < 20; n += 1) blocks.push(await longestBlock(find));
  report('prior.block', percentile(blocks, 0.95), 'ms');
  // Closed before the folder is deleted, since some systems refuse to delete a file that is still
  // open.
  db.close();
  await rm(folder, { recursive: true });
}
