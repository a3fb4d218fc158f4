import { openDatabase } from '../../src/data/memory/database.ts';
import { createTranscriptStore } from '../../src/data/memory/transcriptStore.ts';
import type { Report } from '../report.ts';
import { timed } from '../shared/timed.ts';
import { filledPartition, WORDS } from './partition.ts';

const BATCHES = 500;
/** About what one window of live transcription hears. */
const BATCH = Array.from({ length: 5 }, (_, n) => ({
  text: WORDS.slice(n * 20, n * 20 + 16).join(' '),
  speaker: 'Speaker 1',
  timestamp: '2026-01-01T10:00:00.000Z',
  isFinal: true,
}));

/** Appended segments a second, beside plain inserts of the same rows that take turns with them. */
export async function benchAppend(report: Report): Promise<void> {
  const db = openDatabase(await filledPartition());
  const transcripts = createTranscriptStore(db);
  const insert = db.prepare<[string, string, string]>(
    `INSERT INTO transcript_segments (meeting_id, text, speaker, timestamp, is_final)
     VALUES ('bare', ?, ?, ?, 1)`,
  );
  const insertBatch = db.transaction(() => {
    for (const { text, speaker, timestamp } of BATCH) insert.run(text, speaker, timestamp);
  });
  let appending = 0;
  let inserting = 0;
  // Now the one, now the other begins: the file's upkeep comes at every so many transactions.
  for (let batch = 0; batch < BATCHES; batch++) {
    if (batch % 4 < 2) inserting += timed(insertBatch);
    const start = performance.now();
    await transcripts.append('appended', BATCH);
    appending += performance.now() - start;
    if (batch % 4 >= 2) inserting += timed(insertBatch);
  }
  db.close();
  report('append.ratio', inserting / appending);
}
