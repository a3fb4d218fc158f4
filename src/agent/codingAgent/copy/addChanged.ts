import type { Look } from './lookAt.ts';

/**
 * A script that adds what has changed to git's index. Files that are gone are in `$gone` and come first:
 * git doesn't look for them, so there may be a link in place of their folder. It reads the others.
 */
export const ADD_CHANGED = `
[ ! "$gone" ] || printf %s "$gone" | git update-index --force-remove --stdin || exit
git update-index --add --remove --replace --stdin || exit
`;

/** Returns both lists for the script. */
export function changedFiles(
  { changed, gone }: Look,
  leftOut: readonly string[] = [],
): { gone: string; others: string } {
  const left = new Set(leftOut);
  const removed = new Set(gone);
  const listed = (paths: readonly string[]) =>
    paths
      .filter((path) => !left.has(path))
      .map((path) => `${path}\n`)
      .join('');
  return { gone: listed(gone), others: listed(changed.filter((path) => !removed.has(path))) };
}
