/** Returns at most `max` UTF-16 units of the text, never ending in half a surrogate pair. */
export function cutText(text: string, max: number): string {
  if (text.length <= max) return text;
  if (max <= 0) return '';
  const last = text.charCodeAt(max - 1);
  return text.slice(0, last >= 0xd800 && last <= 0xdbff ? max - 1 : max);
}

/** Returns the text, or its beginning and an ellipsis, with at most `max` UTF-16 units in total. */
export function shortenText(text: string, max: number): string {
  return text.length <= max ? text : `${cutText(text, max - 1)}…`;
}

/**
 * Prepares text from outside for a log. It is put on one line, because a line break could forge other
 * entries.
 */
export function logText(text: string, max = 1000): string {
  return cutText(text, max).replace(/[\p{Cc}\p{Zl}\p{Zp}]+/gu, ' ');
}

/**
 * Returns a command as it has to be shown for approval. Invisible characters are written out, because
 * some of them rearrange the text, so that it reads like another command.
 */
export function commandText(command: string): string {
  return command.replace(
    /(?![\n\t])[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu,
    (hidden) => `[U+${hidden.codePointAt(0)?.toString(16).toUpperCase().padStart(4, '0')}]`,
  );
}

/**
 * Compares strings by their UTF-16 units, as the database does for stored times, so the order is the
 * same on every machine.
 */
export function compareTexts(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}

/** Returns a pattern that matches exactly this text. */
export function escapePattern(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`);
}

/**
 * Returns JSON with half characters replaced, which are the only ones that `JSON.stringify` writes as
 * `\ud83d`. A model may write half an emoji, and many services refuse all of a request that contains
 * one. Every later part of a meeting is sent together with what was said before.
 */
export function withWholeCharacters(json: string): string {
  // Looking at every escape takes long if a megabyte of code was read.
  if (!json.includes(String.raw`\ud`)) return json;
  return json.replace(/\\(?:ud[\da-f]{3}|.)/g, (escape) =>
    escape.startsWith('\\ud') ? '\\ufffd' : escape,
  );
}
