import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';

export const RECORDING_FILE = join(import.meta.dirname, 'meeting.wav.gz');

/**
 * Every sample of the recording is a multiple of this. Nobody can hear the difference, the file is
 * smaller, and samples can still be recognised if a browser's decoder is off by one.
 */
export const SAMPLE_STEP = 16;

/** Returns the sample meeting as a two-channel WAV file: the far end, then the engineer. */
export async function readRecording(): Promise<Buffer> {
  return await promisify(gunzip)(await readFile(RECORDING_FILE));
}
