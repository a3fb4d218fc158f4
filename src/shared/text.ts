/** At most `max` UTF-16 units of the text, never ending in half a surrogate pair. */
export function cutText(text: string, max: number): string {
  if (text.length <= max) return text;
  if (max <= 0) return '';
  const last = text.charCodeAt(max - 1);
  return text.slice(0, last >= 0xd800 && last <= 0xdbff ? max - 1 : max);
}

/** The text, or its beginning with an ellipsis: at most `max` UTF-16 units with it. */
export function shortenText(text: string, max: number): string {
  return text.length <= max ? text : `${cutText(text, max - 1)}…`;
}

/** Text from outside for a log: on one line, because a line break in it would forge others. */
export function logText(text: string, max = 1000): string {
  return cutText(text, max).replace(/[\p{Cc}\p{Zl}\p{Zp}]+/gu, ' ');
}

/** Orders texts by their UTF-16 units, as the database does stored times: the same on every machine. */
export function compareTexts(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}

/** A pattern that matches just this text. */
export function escapePattern(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`);
}
