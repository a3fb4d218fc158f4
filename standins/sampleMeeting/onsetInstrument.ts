/*
 * Judges each line by the loudness of the two channels after its start time. The audio up to the
 * next line is cut into tenths of a second, quiet ones are dropped, and the first voiced ones
 * decide. Channel 1 stands for `SELF`, channel 0 for `OTHER`.
 */
import type { PcmAudio } from '../../src/shared/encodeWav.ts';

const SPAN_CAP_MS = 15_000;

/**
 * Replaces the instrument that determines from the audio alone who starts a line, which is used to
 * check the replays' own one. The two share no code.
 */
export function measureOnsets(audio: PcmAudio, lines: readonly { tsMs: number }[]) {
  return lines.map(({ tsMs }, index) => {
    // For lines at 2,000 and 20,000 ms, the first span ends at 17,000. The last line has only the
    // cap.
    const endMs = Math.min(lines[index + 1]?.tsMs ?? Infinity, tsMs + SPAN_CAP_MS);
    const voiced = tenthsOf(audio, tsMs, endMs).filter((levels) => Math.max(...levels) >= 250);
    // At most 2.5 seconds of voice, which needn't be continuous.
    const onset = voiced.slice(0, 25);
    const [rms0, rms1] = [0, 1].map((side) =>
      Math.sqrt(onset.reduce((sum, levels) => sum + (levels[side] ?? 0) ** 2, 0) / onset.length),
    ) as [number, number];
    const purity = purityOf(onset);
    // Of 20 tenths, 17 must be louder on the same side: 17 / 20 is 0.85.
    const isClear = onset.length >= 3 && purity >= 0.85;
    const oracle =
      isClear && rms1 >= 1.5 * rms0 ? 'SELF' : isClear && rms0 >= 1.5 * rms1 ? 'OTHER' : 'UNKNOWN';
    return {
      tsMs,
      endMs,
      oracle,
      rms0: Math.round(rms0 || 0),
      rms1: Math.round(rms1 || 0),
      purity: Number(purity.toFixed(2)),
      spanPurity: Number(purityOf(voiced).toFixed(2)),
      voiced: onset.length,
    };
  });
}

function tenthsOf({ samples, channels, sampleRate }: PcmAudio, startMs: number, endMs: number) {
  const length = Math.floor(sampleRate / 10);
  const last = Math.min(samples.length / channels, Math.floor((endMs / 1000) * sampleRate));
  const levels: number[][] = [];
  // An incomplete tenth at the end is left out.
  for (let at = Math.floor((startMs / 1000) * sampleRate); at + length <= last; at += length) {
    const part = samples.subarray(at * channels, (at + length) * channels);
    levels.push(
      [0, 1].map((side) => {
        const own = part.filter((_, index) => index % channels === side);
        return Math.sqrt(own.reduce((sum, sample) => sum + sample ** 2, 0) / length);
      }),
    );
  }
  return levels;
}

/**
 * The share of the side that is louder more often, from 0.5 to 1, or 0 without frames. A tie
 * counts for channel 1.
 */
function purityOf(frames: readonly number[][]): number {
  const far = frames.filter(([a = 0, b = 0]) => a > b).length;
  return frames.length > 0 ? Math.max(far, frames.length - far) / frames.length : 0;
}
