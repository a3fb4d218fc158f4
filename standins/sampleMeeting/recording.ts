import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';

export const RECORDING_FILE = join(import.meta.dirname, 'meeting.wav.gz');

/**
 * Every sample of the recording is a multiple of this. Nobody hears it; the file is smaller, and a
 * sample is known again although a browser's decoder may be off by one.
 */
export const SAMPLE_STEP = 16;

/** The sample meeting as a two-channel WAV file: the far end, then the engineer. */
export async function readRecording(): Promise<Buffer> {
  return await promisify(gunzip)(await readFile(RECORDING_FILE));
}
