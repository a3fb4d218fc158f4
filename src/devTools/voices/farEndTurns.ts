import { frameCount, frameRms } from '../../agent/asr/audio/wav.ts';
import type { PcmAudio } from '../../shared/encodeWav.ts';

const FRAME_S = 0.03;
/** The longest pause within a turn. */
const GAP_S = 0.35;
const MIN_TURN_S = 0.8;
const MAX_TURN_S = 20;
const GAP_FRAMES = Math.ceil(GAP_S / FRAME_S);

/** The minimum level of speech, in 16-bit sample units. */
const MIN_LEVEL = 120;

/** In seconds from the start of the recording. */
export interface Turn {
  readonly start: number;
  readonly end: number;
}

/**
 * Finds out where somebody speaks at the far end, by loudness alone. The engineer's own voice leaks
 * into that channel, but doesn't count because it is louder in the other one.
 */
export function farEndTurns(audio: PcmAudio): Turn[] {
  const length = Math.floor(FRAME_S * audio.sampleRate);
  const count = Math.floor(frameCount(audio) / length);
  const levels = (channel: number) =>
    Array.from({ length: count }, (_, at) =>
      frameRms(audio, channel, at * length, (at + 1) * length),
    );
  const [far, near] = [levels(0), levels(1)];
  const noise = far.toSorted((a, b) => a - b)[Math.floor(0.25 * count)] || 1;
  const threshold = Math.max(3 * noise, MIN_LEVEL);
  const speech = far.map((level, at) => level > threshold && level > (near[at] ?? 0));

  const turns: Turn[] = [];
  for (let first = 0; first < count; first += 1) {
    if (!speech[first]) continue;
    let last = first;
    let at = first + 1;
    for (; at < count && at - last <= GAP_FRAMES + 1; at += 1) if (speech[at]) last = at;
    const time = (frame: number) => (frame * length) / audio.sampleRate;
    turns.push(...piecesOf(time(first), time(last + 1)));
    first = at - 1;
  }
  return turns;
}

function piecesOf(start: number, stop: number): Turn[] {
  if (stop - start < MIN_TURN_S) return [];
  return Array.from({ length: Math.ceil((stop - start) / MAX_TURN_S) }, (_, index) => {
    const from = start + index * MAX_TURN_S;
    return { start: from, end: Math.min(stop, from + MAX_TURN_S) };
  });
}
