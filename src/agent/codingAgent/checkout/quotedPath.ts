/**
 * Git quotes paths with special characters, so that each is a single line of plain letters. They stay
 * like that in all lists that git prints and reads.
 */
const ESCAPED = Object.entries({ a: 7, b: 8, t: 9, n: 10, v: 11, f: 12, r: 13, '"': 34, '\\': 92 });

/** Returns the path itself, with each byte as a character, because it can consist of any. */
export function plainPath(quoted: string): string {
  if (!quoted.startsWith('"')) return quoted;
  return quoted.slice(1, -1).replaceAll(/\\([0-7]{3}|[^])/g, (_, escaped: string) => {
    const [, code] = ESCAPED.find(([letter]) => letter === escaped) ?? [];
    return String.fromCharCode(code ?? Number.parseInt(escaped, 8));
  });
}

/** Returns the path as people and programs read it. */
export const readablePath = (quoted: string): string =>
  Buffer.from(plainPath(quoted), 'latin1').toString();

/** Returns a path as git would print it. */
export function quotedPath(path: string): string {
  const quoted = Buffer.from(path)
    .toString('latin1')
    .replaceAll(/["\\]|[^ -~]/g, (byte) => {
      const code = byte.charCodeAt(0);
      const [letter] = ESCAPED.find(([, escaped]) => escaped === code) ?? [];
      return `\\${letter ?? code.toString(8).padStart(3, '0')}`;
    });
  return quoted === path ? path : `"${quoted}"`;
}

/** Returns where the system finds such a path. */
export const pathIn = (root: string, plain: string): Buffer =>
  Buffer.concat([Buffer.from(`${root}/`), Buffer.from(plain, 'latin1')]);
