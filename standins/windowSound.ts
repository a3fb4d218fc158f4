import { CHANNELS, SAMPLE_RATE } from './web/page/capture/format.ts';
import { wavBase64 } from './web/page/capture/wav.ts';

/** Somebody speaks, from one second to another. */
export interface Turn {
  readonly side: 'far end' | 'engineer';
  readonly from: number;
  readonly to: number;
}

/**
 * A window of a meeting as the page records it: silent but for the turns, which are noise as loud as
 * speech.
 */
export function windowSound(seconds: number, turns: readonly Turn[]): string {
  const samples = new Int16Array(seconds * SAMPLE_RATE * CHANNELS);
  for (const { side, from, to } of turns) {
    const channel = side === 'engineer' ? 1 : 0;
    for (let frame = from * SAMPLE_RATE; frame < to * SAMPLE_RATE; frame += 1) {
      // A wave of no common pitch: enough like noise, and the same at every run.
      samples[frame * CHANNELS + channel] = 4000 * Math.sin(frame * frame);
    }
  }
  return wavBase64(samples);
}
