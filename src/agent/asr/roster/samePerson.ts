/** Only in scripts with capital letters: 李 is a whole name. */
const INITIAL = /^\p{Ll}$/u;

/**
 * Returns whether two labels name the same person, one perhaps in short. Stricter than `namesMatch`:
 * Paul isn't Paula.
 */
export function isSamePerson(one: string, other: string): boolean {
  return isShortFor(one, other) || isShortFor(other, one);
}

/**
 * Returns whether each word of the short name is also in the full one, as in "Dora Q." and "Dora Anne
 * Quill". The order doesn't matter, because some people write their surname first.
 */
export function isShortFor(short: string, full: string): boolean {
  const [words, wordsOfFull] = [wordsOf(short), wordsOf(full)];
  const others = wordsOfFull.filter((word) => !words.includes(word));
  return (
    words.length > 0 &&
    words.every(
      (word, index) =>
        wordsOfFull.includes(word) ||
        (index > 0 && INITIAL.test(word) && others.some((other) => other.startsWith(word))),
    )
  );
}

function wordsOf(name: string): string[] {
  return name.toLowerCase().match(/[^\s.]+/g) ?? [];
}
