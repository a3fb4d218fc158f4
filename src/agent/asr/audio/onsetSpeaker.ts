import type { DecodedWav, OnsetVerdict } from '../types.ts';
import { MIN_VOICED_FRAMES, VOICED_FLOOR, wholeTenths } from './voicedFrames.ts';
import { farChannel, frameCount, frameSquares } from './wav.ts';

/** Speech that starts later than this in a span probably isn't the line that the span belongs to. */
const SPAN_CAP_SECONDS = 15;

/** How many voiced frames make up the onset. It is too short for a reply to have started in it. */
const ONSET_FRAMES = 25;

/** One channel must win at least this share of the voiced frames. */
const PURITY_MIN = 0.85;

/** Stricter than the check for the engineer's own lines, because this verdict can withhold a name. */
const DEFAULT_MARGIN = 1.5;

/**
 * Returns who started a line, judging only by its opening: the rest of the span may contain somebody's
 * reply. "Unknown" is never evidence.
 */
export function onsetSpeaker(
  wav: DecodedWav | null,
  selfChannel: number,
  startSeconds: number,
  endSeconds: number,
  margin = DEFAULT_MARGIN,
): OnsetVerdict {
  if (!wav || wav.channels < 2 || selfChannel < 0 || selfChannel >= wav.channels) return 'unknown';
  const { sampleRate } = wav;
  const cappedEnd = Math.min(endSeconds, startSeconds + SPAN_CAP_SECONDS);
  const spanStart = Math.max(0, Math.floor(startSeconds * sampleRate));
  const spanEnd = Math.min(frameCount(wav), Math.floor(cappedEnd * sampleRate));

  const self = { wins: 0, squares: 0 };
  const far = { wins: 0, squares: 0 };
  let voiced = 0;
  for (const [first, end] of wholeTenths(wav, spanStart, spanEnd)) {
    const selfSquares = frameSquares(wav, selfChannel, first, end);
    const farSquares = frameSquares(wav, farChannel(selfChannel), first, end);
    if (Math.max(selfSquares, farSquares) < VOICED_FLOOR ** 2 * (end - first)) continue;
    voiced += 1;
    (selfSquares > farSquares ? self : far).wins += 1;
    self.squares += selfSquares;
    far.squares += farSquares;
    if (voiced === ONSET_FRAMES) break;
  }
  // The winner must also be louder overall: a single bump of the microphone outweighs many quiet
  // frames.
  const [winner, loser] = self.wins > far.wins ? [self, far] : [far, self];
  const isClear =
    voiced >= MIN_VOICED_FRAMES &&
    winner.wins / voiced >= PURITY_MIN &&
    winner.squares >= margin ** 2 * loser.squares;
  if (!isClear) return 'unknown';
  return winner === self ? 'self' : 'other';
}
