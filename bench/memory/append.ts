import { openDatabase } from '../../src/data/memory/database.ts';
import { createTranscriptStore } from '../../src/data/memory/transcriptStore.ts';
import type { Report } from '../report.ts';
import { timed } from '../shared/timed.ts';
import { filledPartition, WORDS } from './partition.ts';

const BATCHES = 500;
/** Roughly what one window of live transcription contains. */
const BATCH = Array.from({ length: 5 }, (_, n) => ({
  text: WORDS.slice(n * 20, n * 20 + 16).join(' '),
  speaker: 'Speaker 1',
  timestamp: '2026-01-01T10:00:00.000Z',
  isFinal: true,
}));

/** Segments appended per second, compared with plain inserts of the same rows, alternating. */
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
  // They take turns at going first, because SQLite's checkpoints come after a fixed number of
  // transactions.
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
