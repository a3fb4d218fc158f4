const MAX_NAME_CHARS = 60;
const MAX_NAME_TOKENS = 5;

const NAME_PARTICLES = new Set('van von de del della da di du la le bin ibn al ter ten'.split(' '));
const NAME_TOKEN = /^\p{Lu}[\p{L}'’.-]*$/u;

/** Matches what a ticket key, a clause or the end of a sentence contains. */
const NO_NAME = /[0-9,;:()[\]{}"/\\]|[.!?]$/;

/**
 * Returns whether a string looks like a person's name. Every name must pass this check before a model
 * sees it: if a sentence slipped into the list, the model might return it as speech.
 */
export function isPersonName(text: string | undefined): boolean {
  const name = text?.trim() ?? '';
  if (name === '' || name.length > MAX_NAME_CHARS || NO_NAME.test(name)) return false;
  const tokens = name.split(/\s+/);
  return (
    tokens.length <= MAX_NAME_TOKENS &&
    tokens.every(
      (token, index) =>
        NAME_TOKEN.test(token) || (index > 0 && NAME_PARTICLES.has(token.toLowerCase())),
    )
  );
}
