/** Whatever reaches the engineer, the phone or the disk contains no login. The agent itself reads everything. */

/**
 * The password in an address, also in a text that was shortened there. Ordinary text has a quote, a
 * bracket or a slash before the next `@`.
 */
const PASSWORD = /(:\\?\/\\?\/[\w.~%+!$*-]{0,200}:)([^\s/?#@"'`<>{}[\]|\\^]{1,500})(?=@|…$)/gm;
/** In a command, another one begins here, and it mustn't look like a part of the password. */
const WITHIN_COMMAND = /[^;&()]+/g;
/** Many services take a token in place of a name. Few names are that long, and hosts have a dot. */
const TOKEN = /(:\\?\/\\?\/)[\w~%+=-]{20,500}(?=@|…$)/gm;
/** A header, as in git's settings for some servers, or in the arguments of curl. */
const HEADER = /(\bauthorization["']?:\s{0,9}["']?(?:basic|bearer|token)\s{1,9})[\w.~+/=-]+/gi;

/** Returns the same value with every login masked in the texts in it. */
export const withoutLogins = <Value>(value: Value): Value => mask(value) as Value;

function mask(value: unknown): unknown {
  if (typeof value === 'string') return maskText(value);
  if (Array.isArray(value)) return value.map(mask);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, mask(each)]));
}

const maskText = (text: string): string =>
  text
    .replace(
      PASSWORD,
      (_, before: string, password: string) => before + password.replaceAll(WITHIN_COMMAND, '***'),
    )
    .replace(TOKEN, '$1***')
    .replace(HEADER, '$1***');
