/*
 * Writes a dump of about a gigabyte, then reports the peak memory of a child process that reads it
 * back. The rows reuse the same two random strings and are appended one at a time. The reader has
 * a process of its own, so its peak doesn't include what the writing needed.
 */
import { fork } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { buildDumpRow } from '../src/agent/asr/window/dumpRow.ts';
import { createCaptureDump } from '../src/data/recording/captureDump.ts';
import type { Report } from './report.ts';

const DUMP_BYTES = 1e9;
/** Half a minute in two channels, and a full-size image of the screen. */
const AUDIO_BYTES = 30 * 16_000 * 2 * 2;
const FRAME_BYTES = 400_000;

/** The developers' tools for recorded meetings. */
export default async function benchReplay(report: Report): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-replay-'));
  try {
    const dump = createCaptureDump(folder);
    const audioWavBase64 = randomBytes(AUDIO_BYTES).toString('base64');
    const frameJpegBase64 = randomBytes(FRAME_BYTES).toString('base64');
    const rowBytes = audioWavBase64.length + frameJpegBase64.length;
    // Base64 turns the audio into 2,560,000 characters and the image into 533,336. At 3,093,336 a
    // row, the loop stops after 324 rows, the first count to pass 1e9.
    for (let row = 0; row * rowBytes < DUMP_BYTES; row += 1) {
      // Rows come in pairs with the same start, one for each half: rows 0 and 1 start at 0, rows 2
      // and 3 at 30,000.
      const windowStartMs = Math.floor(row / 2) * 30_000;
      await dump.append('m', buildDumpRow({ windowStartMs, audioWavBase64, frameJpegBase64 }));
    }
    const child = fork(join(import.meta.dirname, 'replay', 'readDump.ts'), [
      join(folder, 'm.jsonl'),
    ]);
    const [bytes] = (await once(child, 'message')) as [number];
    report('dump.memory', bytes / 2 ** 20, 'MB');
  } finally {
    await rm(folder, { recursive: true });
  }
}
