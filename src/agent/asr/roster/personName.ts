const MAX_NAME_CHARS = 60;
const MAX_NAME_TOKENS = 5;

const NAME_PARTICLES = new Set('van von de del della da di du la le bin ibn al ter ten'.split(' '));
const NAME_TOKEN = /^\p{Lu}[\p{L}'’.-]*$/u;

/**
 * Many scripts have no capital letters, such as Arabic, Hindi and Japanese. There, only its length tells
 * a name from a sentence.
 */
const NAME_WITHOUT_CAPITALS =
  /^\p{Lo}[\p{Lo}\p{Lm}\p{M}'’・·-]{0,11}(?: \p{Lo}[\p{Lo}\p{M}'’-]{0,11}){0,2}$/u;

/** Matches what a ticket key, a clause or the end of a sentence contains. */
const NO_NAME = /[0-9,;:()[\]{}"/\\]|\p{Sentence_Terminal}$/u;

/**
 * Returns whether a string looks like a person's name. Every name must pass this check before a model
 * sees it: if a sentence slipped into the list, the model might return it as speech.
 */
export function isPersonName(text: string | undefined): boolean {
  const name = text?.trim() ?? '';
  if (name === '' || name.length > MAX_NAME_CHARS || NO_NAME.test(name)) return false;
  const tokens = name.split(/\s+/);
  if (NAME_WITHOUT_CAPITALS.test(tokens.join(' '))) return true;
  return (
    tokens.length <= MAX_NAME_TOKENS &&
    tokens.every(
      (token, index) =>
        NAME_TOKEN.test(token) || (index > 0 && NAME_PARTICLES.has(token.toLowerCase())),
    )
  );
}
