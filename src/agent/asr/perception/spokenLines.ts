import { faintVoices } from '../audio/faintVoice.ts';
import { loudVoices } from '../audio/voicedFrames.ts';
import type { AsrUtterance, DecodedWav } from '../types.ts';

/** People reach 2.9; what a model makes up over silence starts at 28. */
const MAX_CHARS_PER_TENTH = 6;

/** Models often give the time of a line in whole seconds. */
const ROUNDED_MS = 1000;

interface SpokenLines {
  /** One per utterance: whether somebody can have said it. */
  readonly isSpoken: readonly boolean[];
  /** For how long somebody can be heard. */
  readonly voicedSeconds: number;
}

/**
 * Finds out which lines aren't the model's invention. If a window's text fits the time during which
 * somebody can be heard, however quietly, all of it was spoken. Otherwise, each line needs a voice of its
 * own, so that invented lines don't cost anybody theirs.
 */
export function findSpokenLines(
  wav: DecodedWav,
  utterances: readonly AsrUtterance[],
  windowStartMs: number,
): SpokenLines {
  const needed = utterances.map(({ text }) => Math.ceil(text.length / MAX_CHARS_PER_TENTH));
  const chars = utterances.reduce((sum, { text }) => sum + text.length, 0);
  const fits = (voices: readonly boolean[]): boolean =>
    chars <= countOf(voices) * MAX_CHARS_PER_TENTH;

  const loud = loudVoices(wav);
  // Most windows are loud enough, and need no closer look.
  const faint = fits(loud) ? [] : faintVoices(wav);
  const voices = loud.map((isLoud, tenth) => isLoud || faint[tenth] === true);
  const voicedSeconds = countOf(voices) / 10;
  if (fits(voices)) return { isSpoken: utterances.map(() => true), voicedSeconds };

  const isFree = [...voices];
  const isSpoken = utterances.map(({ tsMs }, index) => {
    if (!isFree.includes(true)) return false;
    const later = utterances.flatMap((other) => (other.tsMs > tsMs ? other.tsMs : []));
    const first = Math.floor((tsMs - windowStartMs - ROUNDED_MS) / 100);
    const end = Math.ceil((Math.min(...later) - windowStartMs) / 100);
    const own = isFree
      .flatMap((free, tenth) => (free && tenth >= first && tenth < end ? tenth : []))
      .slice(0, needed[index]);
    if (own.length === 0 || own.length < (needed[index] ?? 0)) return false;
    for (const tenth of own) isFree[tenth] = false;
    return true;
  });
  return { isSpoken, voicedSeconds };
}

const countOf = (voices: readonly boolean[]): number => voices.filter(Boolean).length;
