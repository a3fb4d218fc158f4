/** The shortest part of a name that may stand for all of it. */
const MIN_FRAGMENT = 4;

/**
 * Returns whether two labels may name the same person. Deliberately generous: a false match lets one
 * wrong name through, but a missed match erases a correct one. To decide who somebody is, use
 * `isSamePerson`.
 */
export function namesMatch(one: string, other: string): boolean {
  const [a, b] = [normalizeName(one), normalizeName(other)];
  if (a === '' || b === '') return false;
  const [tokensOfA, tokensOfB] = [a.split(' '), b.split(' ')];
  if (tokensOfA[0] === tokensOfB[0]) return true;
  return tokensOfA.some((p) => tokensOfB.some((q) => isFragment(p, q) || isFragment(q, p)));
}

function normalizeName(name: string): string {
  return name.trim().toLowerCase().replace(/\s+/g, ' ');
}

function isFragment(part: string, whole: string): boolean {
  return part.length >= MIN_FRAGMENT && whole.includes(part);
}
