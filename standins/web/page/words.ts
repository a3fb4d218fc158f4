import { el } from './ui.ts';

/** What somebody looks for: some words, which a text may hold in another form. */
export interface Wanted {
  readonly isNothing: boolean;
  /** Whether all of them are in the text that this `vocabulary` is of. */
  areIn(vocabulary: string): boolean;
  /** The place of the text with most of them, the first of several. */
  fullest(texts: readonly string[]): number;
  /** The text from shortly before the first of them. */
  from(text: string): string;
  /** Marks them in all that the element shows, and nothing else. */
  mark(element: Element): void;
}

const WORD = /[\p{L}\p{M}\p{N}]+/gu;
const MAX_WORDS = 12;
/** A line of the list has room for little more than what was found. */
const CHARS_BEFORE = 14;

/** Each word of the texts once, so that a search needn't read a year of meetings. */
export function vocabulary(texts: Iterable<string>): string {
  const words = new Set<string>();
  for (const text of texts) for (const word of text.match(WORD) ?? []) words.add(word);
  return [...new Set([...words].map(plain))].join(' ');
}

/** Words are found as the program's own search finds them, and from their first letters on. */
export function lookFor(typed: string): Wanted {
  const words = [...new Set((typed.match(WORD) ?? []).map(plain))].slice(0, MAX_WORDS);
  const wanted = words.map((word) => {
    const stem = stemOf(word);
    /** What all forms of the word begin with. */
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
        // From the end, so that the places of the others stay what they are.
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

/** Case and accents make no difference. */
function plain(word: string): string {
  return word.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();
}

const SHORT = /^[^aeiou]*[aeiouy][^aeiouwxy]$/;

/** An English word without its ending: "retry", "retries" and "retried" are one. */
export function stemOf(word: string): string {
  if (word.length < 3) return word;
  const single = word.replace(/(?<=ss|i)es$|(?<=[^su])s$/, '');
  const base = single.replace(/(?<=[aeiouy].*)(?:(?<!e)ed|ing)$/, '');
  // "noted" is of "note", not of "not".
  const whole = base !== single && SHORT.test(base) ? `${base}e` : base;
  return whole
    .replace(/([^aeioulsz])\1$/, '$1')
    .replace(/y$/, 'i')
    .replace(/(?<=..[^e])e$/, (e) => (SHORT.test(whole.slice(0, -1)) ? e : ''));
}
