/*
 * Measures how long a search of past meetings blocks this process, and how much memory another
 * process needs to page through the transcripts. Both use the same file, which is filled first;
 * the searches close their connection before the other process is started.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { searchPastMeetingsImpl } from '../../src/core/meetings/searchPastMeetings.ts';
import { saveCard } from '../../src/data/memory/cardStore.ts';
import { openDatabase } from '../../src/data/memory/database.ts';
import { createLocalStore } from '../../src/data/memory/localStore.ts';
import { percentile } from '../../src/shared/figures.ts';
import { seededRandom, WORDS } from '../memory/partition.ts';
import type { Report } from '../report.ts';
import { longestBlock } from '../shared/longestBlock.ts';
import { fillArchive, USER } from './filledArchive.ts';

const SEARCHES = 100;

export async function benchArchive(report: Report): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-archive-'));
  try {
    const path = join(folder, 'store.db');
    await fillArchive(path);
    report('archive.block', await searchBlock(path), 'ms');
    const script = join(import.meta.dirname, 'archiveMemory.ts');
    const [bytes] = (await once(fork(script, [path]), 'message')) as [number];
    report('archive.memory', bytes / 1e6, 'MB');
  } finally {
    await rm(folder, { recursive: true });
  }
}

/** During a meeting: a new card has been added since the last search. */
async function searchBlock(path: string): Promise<number> {
  const db = openDatabase(path);
  const deps = { db, store: createLocalStore(db), userId: USER } as const;
  const random = seededRandom();
  const blocks: number[] = [];
  // Runs one search more than SEARCHES, because the first is left out of the figure.
  for (let n = 0; n <= SEARCHES; n += 1) {
    // Queries have one to four words in turn. The power favours the front of the list, as in the
    // archive itself, so that common words are also searched for often.
    const words = Array.from(
      { length: 1 + (n % 4) },
      () => WORDS[Math.floor(WORDS.length ** random()) - 1],
    );
    const card = { id: `new-${n}`, title: words.join(' ') };
    // Saving is not part of the measured function, but the search after it has to cope with the
    // changed archive, in which the new card's title equals the query.
    await saveCard(db, { userId: USER, meetingId: 'meeting-0', card });
    const search = () => searchPastMeetingsImpl({ query: words.join(' ') }, deps);
    blocks.push(await longestBlock(search));
  }
  db.close();
  // The first search reads the whole archive, which then stays in memory.
  return percentile(blocks.slice(1), 0.95);
}
