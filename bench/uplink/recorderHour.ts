/*
 * Takes the memory in use before and after an hour of audio is pushed into a running recorder, and
 * stops the recorder only after the second reading.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { createCorpusRecorder } from '../../src/data/recording/corpusRecorder.ts';
import type { Report } from '../report.ts';
import { memoryInUse } from '../shared/memoryInUse.ts';

/** A tenth of a second in two channels. */
const CHUNK_BYTES = 6400;
/**
 * Together these chunks are 230.4 MB, about what the figure would show if the recorder kept all
 * audio in memory.
 */
const CHUNKS_OF_AN_HOUR = 36_000;

/** How much memory a one-hour recording holds while it is still running. */
export async function benchRecorderHour(report: Report): Promise<void> {
  const root = await mkdtemp(join(tmpdir(), 'kelvo-bench-recorder-'));
  const recorder = createCorpusRecorder({ root });
  await recorder.start('hour');
  const record = async (chunks: number): Promise<void> => {
    for (let n = 0; n < chunks; n += 1)
      await recorder.pushAudio(new Uint8Array(CHUNK_BYTES).fill(n));
  };
  // What the recorder allocates once, at its start, thus falls before the first reading.
  await record(1000);
  const before = await memoryInUse();
  await record(CHUNKS_OF_AN_HOUR);
  report('recorder.hour', Math.max(0, (await memoryInUse()) - before) / 1e6, 'MB');
  await recorder.stop();
  await rm(root, { recursive: true, force: true });
}
