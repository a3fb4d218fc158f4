/**
 * Git quotes paths with special characters, so that each is a single line of plain letters. They stay
 * like that in all lists that git prints and reads.
 */
export const QUOTED = 'core.quotePath=true';

const ESCAPED: Readonly<Record<string, number>> = {
  a: 7,
  b: 8,
  t: 9,
  n: 10,
  v: 11,
  f: 12,
  r: 13,
};

/** Returns the path itself, with each byte as a character, because it can consist of any. */
export function plainPath(quoted: string): string {
  if (!quoted.startsWith('"')) return quoted;
  return quoted
    .slice(1, -1)
    .replaceAll(/\\([0-7]{3}|[^])/g, (_, escaped: string) =>
      escaped.length === 3
        ? String.fromCharCode(Number.parseInt(escaped, 8))
        : String.fromCharCode(ESCAPED[escaped] ?? escaped.charCodeAt(0)),
    );
}

/** Returns where the system finds such a path. */
export const pathIn = (root: string, plain: string): Buffer =>
  Buffer.concat([Buffer.from(`${root}/`), Buffer.from(plain, 'latin1')]);
