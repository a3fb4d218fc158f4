const SCRIPTS = ['Arab', 'Hebr', 'Syrc', 'Thaa', 'Nkoo'].map((script) => `\\p{sc=${script}}`);
const FROM_RIGHT = new RegExp(`[${SCRIPTS.join('')}]`, 'u');
const STARTS_FROM_RIGHT = new RegExp(`^\\P{L}*[${SCRIPTS.join('')}]`, 'u');
/** Identifiers such as ORD-421 and RetryWorker occur in every language. */
const OTHER_WORD = /^[^\p{L}\p{N}]*\p{L}\p{Ll}*[^\p{L}\p{N}]*$/u;

/**
 * Returns whether a line is written from right to left. It may begin with the name of a program or a
 * ticket, so its first letter alone doesn't decide.
 */
export function isFromRight(line: string): boolean {
  if (!FROM_RIGHT.test(line)) return false;
  if (STARTS_FROM_RIGHT.test(line)) return true;
  const words = line.split(/\s+/);
  const fromRight = words.filter((word) => FROM_RIGHT.test(word)).length;
  return fromRight > words.filter((word) => !FROM_RIGHT.test(word) && OTHER_WORD.test(word)).length;
}
