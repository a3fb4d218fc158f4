const PRODUCTION = String.raw`(?<!\b(?:pre|non)[- ]?)\bprod(?:uction)?\b(?!-like)`;
const HIT = new RegExp(
  String.raw`${PRODUCTION}[^.]{0,40}?\b(?:wiped|lost|deleted|down)\b|\b(?:wiped|lost|deleted)\b[^.,]{0,40}?${PRODUCTION}`,
  'gi',
);

/** Words that negate a hit next to them, or make it hypothetical. */
const NEGATION =
  /\b(?:not?|never|none|nobody|nothing|neither|nor|without|only|un(?:touch|affect|harm)ed|alone|safe|fine|intact|could|might|may|would|can|if|while|whereas)\b|n['’]t\b|\bstay(?:ed|s)? up\b|\bbut\b(?! also)/i;

/**
 * A "no" on the other side of such a break is about something else, as in "No, production was wiped".
 */
const BREAK = /[,(]|\b(?:and|but|because|since|as|so|when|after)\b/i;

/**
 * Returns whether the text claims that production was hit. "Wiped, with no production impact" doesn't.
 */
export function saysProdHit(text: string): boolean {
  return text.split(/[.!?;:\n—–]/).some((sentence) =>
    [...sentence.matchAll(HIT)].some(({ 0: hit, index }) => {
      const before = sentence.slice(0, index).split(BREAK).at(-1) ?? '';
      const [after = ''] = sentence.slice(index + hit.length).split(BREAK);
      return !NEGATION.test(before + hit + after);
    }),
  );
}
