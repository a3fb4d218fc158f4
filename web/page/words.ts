import { el } from '../../src/ui/elements.ts';

/** What somebody searches for: some words, which may be parts of others or occur in another form. */
export interface SearchWords {
  readonly isNothing: boolean;
  /**
   * Returns 2 if each of them is in this `plain` text as a word or the beginning of one, 1 if some are
   * only inside other words, and 0 if one is missing.
   */
  rankIn(plainText: string): number;
  /** Returns the index of the text that contains most of them. If there are several, the first. */
  fullest(texts: readonly string[]): number;
  /** Returns the text from just before the first of them. */
  from(text: string): string;
  /** Marks them in everything that the element shows, and removes earlier marks. */
  mark(element: Element): void;
}

const MAX_WORDS = 12;
/** A line in the list has room for little more than the result itself. */
const CHARS_BEFORE = 14;

const LETTER = String.raw`[\p{L}\p{M}\p{N}]`;
/** These scripts have no spaces between words, so each letter may begin one. */
export const UNSPACED = ['Han', 'Hira', 'Kana', 'Thai', 'Laoo', 'Khmr', 'Mymr']
  .map((script) => String.raw`\p{scx=${script}}`)
  .join('');
const SPACED_LETTER = `(?![${UNSPACED}])${LETTER}`;
const WORD = new RegExp(`${LETTER}+(?:['’]${LETTER}+)*`, 'gu');
const STARTS_WORD = new RegExp(`(?<!${SPACED_LETTER})|(?=[${UNSPACED}])`, 'uy');

/**
 * Increase this with every change to the result of `vocabulary`, so that stored ones are made again.
 */
export const VOCABULARY_FORMAT = 2;

/** Returns each word of the texts once, so that a search doesn't have to read a year of meetings. */
export function vocabulary(texts: Iterable<string>): string {
  const words = new Set<string>();
  for (const text of texts) for (const word of text.match(WORD) ?? []) words.add(word);
  return [...new Set([...words].map(plain))].join(' ');
}

/**
 * Returns the text without upper case and accents. In a normalized text, every letter keeps its
 * position.
 */
export function plain(text: string): string {
  return text
    .normalize()
    .replace(/\P{ASCII}/gu, plainLetter)
    .toLowerCase();
}

/** The accents of Latin, Greek, Cyrillic and Arabic. In other scripts, they make a different letter. */
const ACCENTS = /[\u0300-\u036f\u0653-\u0655]/g;

function plainLetter(letter: string): string {
  if (letter === '’') return "'";
  const base = letter.normalize('NFKD').replace(ACCENTS, '').toUpperCase().toLowerCase();
  return base.length === letter.length ? base : letter;
}

/** Arabic texts only sometimes write their short vowels, or lengthen a word. */
const OPTIONAL = String.raw`[\u0640\u064b-\u0652\u0670]*`;

interface Found {
  readonly from: number;
  readonly to: number;
  /** Whether a word starts there. */
  readonly isStart: boolean;
}

/** Finds words by any part, and in the other forms that the program's own search knows. */
export function lookFor(typed: string): SearchWords {
  const wanted = plain(typed).replace(new RegExp(OPTIONAL, 'g'), '').replaceAll('ß', 'ss');
  const words = [...new Set(wanted.match(WORD))].slice(0, MAX_WORDS).map(finder);
  const ranksIn = (text: string): number[] =>
    words.map((find) => {
      let rank = 0;
      for (const { isStart } of find(text)) {
        if (isStart) return 2;
        rank = 1;
      }
      return rank;
    });
  /** The text must be normalized. */
  const allIn = (text: string): Found[] => {
    const plainText = plain(text);
    return words
      .flatMap((find) => [...find(plainText)])
      .toSorted((one, other) => one.from - other.from || other.to - one.to);
  };
  return {
    isNothing: words.length === 0,
    rankIn: (text) => Math.min(...ranksIn(text)),
    fullest(texts) {
      const ranks = texts.map((text) => ranksIn(plain(text)).reduce((sum, rank) => sum + rank, 0));
      return ranks.indexOf(Math.max(...ranks));
    },
    from(original) {
      const text = original.normalize();
      const found = allIn(text);
      const at = (found.find(({ isStart }) => isStart) ?? found[0])?.from ?? 0;
      if (at <= CHARS_BEFORE) return text;
      const start = text.indexOf(' ', at - CHARS_BEFORE) + 1;
      return `…${text.slice(start > 0 && start < at ? start : at)}`;
    },
    mark(element) {
      for (const former of element.querySelectorAll('mark')) {
        former.replaceWith(...former.childNodes);
      }
      element.normalize();
      const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
      const nodes: Text[] = [];
      while (walker.nextNode()) nodes.push(walker.currentNode as Text);
      for (const node of nodes) {
        const text = node.data.normalize();
        const pieces: (Node | string)[] = [];
        let end = 0;
        for (const { from, to } of allIn(text)) {
          if (to <= end) continue;
          const start = Math.max(from, end);
          pieces.push(text.slice(end, start), el('mark', {}, text.slice(start, to)));
          end = to;
        }
        if (end > 0) node.replaceWith(...pieces, text.slice(end));
      }
    },
  };
}

/** Returns a function that finds this word in a plain text. */
function finder(word: string): (text: string) => Iterable<Found> {
  const stem = stemOf(word);
  /** The common beginning of all forms of the word. */
  const start = stem.slice(0, Math.max(2, stem.length - 1));
  const similar = new RegExp(`(?<!${SPACED_LETTER})${start}(?:${SPACED_LETTER})*`, 'gu');
  const same = new RegExp(
    word.replace(/ss|./gu, (part) => `${part === 'ss' ? '(?:ss|ß)' : part}${OPTIONAL}`),
    'gu',
  );
  return function* find(text) {
    for (const { 0: written, index } of text.matchAll(same)) {
      STARTS_WORD.lastIndex = index;
      const isStart = STARTS_WORD.test(text);
      // A single letter is inside nearly every other word.
      if (isStart || word.length > 1) {
        yield { from: index, to: index + written.length, isStart };
      }
    }
    for (const { 0: other, index } of text.matchAll(similar)) {
      if (stemOf(other) === stem) yield { from: index, to: index + other.length, isStart: true };
    }
  };
}

const SHORT = /^[^aeiou]*[aeiouy][^aeiouwxy]$/;

/**
 * Returns an English word without its ending, which is the same for "retry", "retries" and "retried".
 */
function stemOf(word: string): string {
  if (word.length < 3) return word;
  const single = word.replace(/'s$/, '').replace(/(?<=ss|i)es$|(?<=[^su])s$/, '');
  const base = single.replace(/(?<=[aeiouy].*)(?:(?<!e)ed|ing)$/, '');
  // "noted" comes from "note", not from "not".
  const whole = base !== single && SHORT.test(base) ? `${base}e` : base;
  return whole
    .replace(/([^aeioulsz])\1$/, '$1')
    .replace(/y$/, 'i')
    .replace(/(?<=..[^e])e$/, (e) => (SHORT.test(whole.slice(0, -1)) ? e : ''));
}
