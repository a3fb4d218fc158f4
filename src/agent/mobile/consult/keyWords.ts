/**
 * Words that say nothing about the subject of a question. Question words aren't among them: they ask
 * who was there, or what was said.
 */
const FILLER = new Set(
  'a an the in on of to for do does did i me my is was were are be have has had about at with and or you your can could any it its this that there'.split(
    ' ',
  ),
);

/**
 * Returns what a question is about, regardless of its wording: each word once, in the singular, in
 * order.
 */
export function keyWords(question: string): string[] {
  const words = question
    .toLowerCase()
    .replaceAll('’', "'")
    .replaceAll("what's", 'what is')
    .split(/[^a-z0-9.]+/)
    .map((word) => word.replace(/^\.+|(?<!\.)\.+$/g, ''))
    .filter((word) => word !== '' && !FILLER.has(word))
    .map((word) => (word.length > 3 && /[^s]s$/.test(word) ? word.slice(0, -1) : word));
  return [...new Set(words)].toSorted();
}

/** Returns the share of all words in either list that are in both. */
export function overlap(a: readonly string[], b: readonly string[]): number {
  const shared = a.filter((word) => b.includes(word)).length;
  return shared === 0 ? 0 : shared / (a.length + b.length - shared);
}
