import { VOICED_FLOOR } from '../../src/agent/asr/audio/voicedFrames.ts';
import { frameCount, frameRms } from '../../src/agent/asr/audio/wav.ts';
import type { DecodedWav } from '../../src/agent/asr/types.ts';
import type { PcmAudio } from '../../src/shared/encodeWav.ts';
import { SAMPLE_STEP } from './recording.ts';

/** No two parts of the speech are identical for this many frames. */
const BLOCK_FRAMES = 512;

/**
 * Returns the seconds from the start of the recording to that of the window. Undefined if the window
 * contains anything else.
 */
export function findInRecording(
  recording: PcmAudio,
  window: DecodedWav,
  /** Every sample of the recording is a multiple of this. */
  step: number = SAMPLE_STEP,
): number | undefined {
  const { channels, sampleRate } = recording;
  if (window.channels !== channels || window.sampleRate !== sampleRate) return undefined;
  // Silence looks the same everywhere, so this searches for the loudest part.
  let loudest = { level: 0, first: 0 };
  for (let first = 0; first + BLOCK_FRAMES <= frameCount(window); first += BLOCK_FRAMES) {
    const [far, near] = [0, 1].map((side) => frameRms(window, side, first, first + BLOCK_FRAMES));
    const level = Math.max(far ?? 0, near ?? 0);
    if (level > loudest.level) loudest = { level, first };
  }
  if (loudest.level < VOICED_FLOOR) return undefined;
  const { first } = loudest;
  const block = window.samples
    .slice(first * channels, (first + BLOCK_FRAMES) * channels)
    .map((sample) => Math.round(sample / step) * step);
  const at = bytesOf(recording.samples).indexOf(bytesOf(block));
  return at < 0 ? undefined : (at / channels / block.BYTES_PER_ELEMENT - first) / sampleRate;
}

function bytesOf({ buffer, byteOffset, byteLength }: Int16Array): Buffer {
  return Buffer.from(buffer, byteOffset, byteLength);
}
