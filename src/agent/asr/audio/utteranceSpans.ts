import type { AsrUtterance, DecodedWav } from '../types.ts';
import { wavSeconds } from './wav.ts';

/** A stretch of a window's audio, in seconds from its start. */
export interface AudioSpan {
  readonly start: number;
  readonly end: number;
}

/**
 * Each line lasts until the next one starts, the last one until the audio ends. A line that is out of
 * order gets an empty span, which nobody spoke.
 */
export function utteranceSpans(
  wav: DecodedWav,
  utterances: readonly AsrUtterance[],
  windowStartMs: number,
): AudioSpan[] {
  const windowEnd = wavSeconds(wav);
  const offsets = utterances.map(({ tsMs }) => (tsMs - windowStartMs) / 1000);
  return offsets.map((offset, index) => {
    const start = Math.max(0, offset);
    return { start, end: Math.min(windowEnd, Math.max(offsets[index + 1] ?? windowEnd, start)) };
  });
}
