import { cutText } from '../../../shared/text.ts';
import { namesMatch } from './namesMatch.ts';

/** The score that an entry needs, and how far it must be ahead of the next best. */
const FUZZ = 0.8;
const MARGIN = 0.06;

/** A word shorter than this must match one of an entry's words exactly. */
const MINLEN = 4;

/** Letters that are mistaken for each other when reading the name labels of video tiles. */
const OCR_FOLD: readonly (readonly [read: string, meant: string])[] = [
  ['v', 'y'],
  ['h', 'n'],
];

/**
 * Returns whether two labels name the same person, like `namesMatch`, but also tries the roster entries
 * that the labels stand for. The roster can only add matches.
 */
export function namesMatchOnRoster(
  one: string,
  other: string,
  roster?: readonly string[],
): boolean {
  const resolved = (label: string): string => resolveRosterName(label, roster) ?? label;
  return namesMatch(one, other) || namesMatch(resolved(one), resolved(other));
}

/**
 * Returns the one entry that a truncated or misread label stands for, or null if it could be either of
 * two.
 */
export function resolveRosterName(text: string, roster: readonly string[] = []): string | null {
  const words = wordsOf(text);
  let best: { entry: string | null; score: number } = { entry: null, score: 0 };
  let runnerUp = 0;
  for (const entry of roster) {
    const tokens = wordsOf(entry);
    const score = Math.max(0, ...words.flatMap((word) => tokens.map((t) => wordScore(word, t))));
    if (score > best.score) {
      runnerUp = best.score;
      best = { entry, score };
    } else if (score > runnerUp) {
      runnerUp = score;
    }
  }
  return best.score < FUZZ || best.score - runnerUp < MARGIN ? null : best.entry;
}

/** Models sometimes repeat themselves endlessly, and all words are compared with each other. */
const MAX_NAME_CHARS = 100;

function wordsOf(text: string): string[] {
  return cutText(text, MAX_NAME_CHARS)
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .split(/[^a-z]+/)
    .filter((word) => word !== '');
}

function wordScore(word: string, token: string): number {
  if (word === token) return 1;
  if (word.length < MINLEN) return 0;
  const [foldedWord, foldedToken] = [fold(word), fold(token)];
  if (foldedWord === foldedToken) return 1;
  return Math.max(
    similarity(word, token),
    similarityToStart(word, token),
    similarityToStart(foldedWord, foldedToken),
  );
}

function fold(word: string): string {
  return OCR_FOLD.reduce((text, [read, meant]) => text.replaceAll(read, meant), word);
}

/** Returns how similar a word is to the beginning of a longer one. */
function similarityToStart(word: string, token: string): number {
  return word.length < token.length ? similarity(word, token.slice(0, word.length)) : 0;
}

/**
 * The Ratcliff–Obershelp ratio: twice the number of matching characters divided by the number of all
 * characters.
 */
function similarity(a: string, b: string): number {
  return (2 * matchedChars(a, b)) / (a.length + b.length);
}

function matchedChars(a: string, b: string): number {
  const { startA, startB, length } = longestMatch(a, b);
  if (length === 0) return 0;
  return (
    length +
    matchedChars(a.slice(0, startA), b.slice(0, startB)) +
    matchedChars(a.slice(startA + length), b.slice(startB + length))
  );
}

/**
 * If several blocks are the longest, picks the one that comes first in `a`, then in `b`. The ratio
 * depends on this.
 */
function longestMatch(a: string, b: string): { startA: number; startB: number; length: number } {
  let longest = { startA: 0, startB: 0, length: 0 };
  for (let startA = 0; startA < a.length; startA += 1) {
    for (let startB = 0; startB < b.length; startB += 1) {
      let length = 0;
      while (startA + length < a.length && a[startA + length] === b[startB + length]) length += 1;
      if (length > longest.length) longest = { startA, startB, length };
    }
  }
  return longest;
}
