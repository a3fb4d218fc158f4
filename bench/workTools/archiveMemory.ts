import { searchTranscriptImpl } from '../../src/core/meetings/searchTranscript.ts';
import { openDatabase } from '../../src/data/memory/database.ts';
import { createLocalStore } from '../../src/data/memory/localStore.ts';
import { USER } from './filledArchive.ts';

/**
 * Reports to its parent how much memory a process gains at most when it pages through everything that
 * was said.
 */
const [, , path = ''] = process.argv;
const db = openDatabase(path);
const deps = { db, store: createLocalStore(db), userId: USER } as const;
await searchTranscriptImpl({ meetingId: 'meeting-0' }, deps);
const before = process.memoryUsage.rss();
for (let offset = 0; offset < 500_000; offset += 50_000) {
  const { resultCount } = await searchTranscriptImpl({ speaker: 'colleague', offset }, deps);
  if (resultCount !== 20) throw new Error(`${resultCount} utterances were found instead of 20`);
}
process.send?.(process.resourceUsage().maxRSS * 1024 - before);
