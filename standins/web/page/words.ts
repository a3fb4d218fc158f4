import { el } from './ui.ts';

/** What somebody searches for: some words, which may occur in another form. */
export interface SearchWords {
  readonly isNothing: boolean;
  /** Returns whether the text with this `vocabulary` contains all of them. */
  areIn(vocabulary: string): boolean;
  /** Returns the index of the text that contains most of them. If there are several, the first. */
  fullest(texts: readonly string[]): number;
  /** Returns the text from just before the first of them. */
  from(text: string): string;
  /** Marks them in everything that the element shows, and removes earlier marks. */
  mark(element: Element): void;
}

const WORD = /[\p{L}\p{M}\p{N}]+/gu;
/** The "t" of "don't" and the "O" of "O'Brien": separately, they would be in every text. */
const SPLIT_OFF = /(?<![\p{L}\p{M}])\p{L}['’](?=\p{L})|(?<=\p{L}\p{M}*)['’]\p{L}(?![\p{L}\p{M}])/gu;
const MAX_WORDS = 12;
/** A line in the list has room for little more than the result itself. */
const CHARS_BEFORE = 14;

/** Returns each word of the texts once, so that a search doesn't have to read a year of meetings. */
export function vocabulary(texts: Iterable<string>): string {
  const words = new Set<string>();
  for (const text of texts) for (const word of text.match(WORD) ?? []) words.add(word);
  return [...new Set([...words].map(plain))].join(' ');
}

/** Finds words in the same way as the program's own search, and also by their first letters. */
export function lookFor(typed: string): SearchWords {
  const typedWords = typed.replace(SPLIT_OFF, ' ').match(WORD) ?? [];
  const words = [...new Set(typedWords.map(plain))].slice(0, MAX_WORDS);
  const wanted = words.map((word) => {
    const stem = stemOf(word);
    /** The common beginning of all forms of the word. */
    const start = new RegExp(`(?<![^ ])${stem.slice(0, Math.max(2, stem.length - 1))}[^ ]*`, 'g');
    const isIt = (other: string): boolean => other.startsWith(word) || stemOf(other) === stem;
    return { isIt, isIn: (text: string) => text.match(start)?.some(isIt) === true };
  });
  const matchesIn = (text: string): RegExpExecArray[] =>
    [...text.matchAll(WORD)].filter(([word]) => wanted.some(({ isIt }) => isIt(plain(word))));
  return {
    isNothing: words.length === 0,
    areIn: (text) => wanted.every(({ isIn }) => isIn(text)),
    fullest(texts) {
      const counts = texts.map((text) => {
        const own = vocabulary([text]);
        return wanted.filter(({ isIn }) => isIn(own)).length;
      });
      return counts.indexOf(Math.max(...counts));
    },
    from(text) {
      const at = matchesIn(text)[0]?.index ?? 0;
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
      const texts: Text[] = [];
      while (walker.nextNode()) texts.push(walker.currentNode as Text);
      for (const text of texts) {
        // Starts at the end, so that the positions of the others stay valid.
        for (const { 0: word, index } of matchesIn(text.data).reverse()) {
          const found = text.splitText(index);
          found.splitText(word.length);
          const mark = el('mark');
          found.replaceWith(mark);
          mark.append(found);
        }
      }
    },
  };
}

/** Removes upper case and accents. */
function plain(word: string): string {
  return word.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();
}

const SHORT = /^[^aeiou]*[aeiouy][^aeiouwxy]$/;

/**
 * Returns an English word without its ending, which is the same for "retry", "retries" and "retried".
 */
export function stemOf(word: string): string {
  if (word.length < 3) return word;
  const single = word.replace(/(?<=ss|i)es$|(?<=[^su])s$/, '');
  const base = single.replace(/(?<=[aeiouy].*)(?:(?<!e)ed|ing)$/, '');
  // "noted" comes from "note", not from "not".
  const whole = base !== single && SHORT.test(base) ? `${base}e` : base;
  return whole
    .replace(/([^aeioulsz])\1$/, '$1')
    .replace(/y$/, 'i')
    .replace(/(?<=..[^e])e$/, (e) => (SHORT.test(whole.slice(0, -1)) ? e : ''));
}
