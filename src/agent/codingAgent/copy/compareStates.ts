import type { Checkout } from './checkout.ts';
import { QUOTED } from './quotedPath.ts';
import { AUTHOR, type State } from './state.ts';

export interface FileChange {
  /** `A` for a new file, `D` for one that is gone, `T` if it is now a link, a submodule or a file. */
  readonly kind: string;
  /** As git quotes it. */
  readonly path: string;
  /** The new file's line in git's index. */
  readonly entry: string;
}

/** What a checkout needs so that it gets from one state to another. */
export interface Step {
  readonly files: readonly FileChange[];
  /**
   * Files that neither state contains, but the new commit or its conflicts do. Anything in their place is
   * lost as soon as somebody resets the checkout.
   */
  readonly absent: readonly FileChange[];
  /** The lines for git's index that make it as in the new state wherever something has changed. */
  readonly index: string;
}

/**
 * New files are added to the index even if git would ignore them, so nothing can be hidden from a status.
 */
export async function compareStates(checkout: Checkout, from: State, to: State): Promise<Step> {
  const { run } = checkout;
  const heads = [from, to].map(({ head }) => head);
  const isOnlyFiles = heads[0] === heads[1];
  const none = isOnlyFiles || !heads.includes(undefined) ? '' : await emptyCommit(checkout);
  const [before = none, after = none] = heads;
  const [files = [], committed = [], ...all] = await compare(checkout, [
    [from.id, to.id],
    // What has become different from one of these commits, or has become the same.
    ...(isOnlyFiles
      ? []
      : [[before, after] as const, [before, to.id] as const, [after, to.id] as const]),
  ]);
  const [former, current] = [conflictsOf(from), conflictsOf(to)];
  const conflicts = [...former, ...current];
  const paths = new Set([...files, ...committed].map(({ path }) => path).concat(conflicts));
  const entries = new Map([files, ...all].flat().map(({ path, entry }) => [path, entry]));
  if (conflicts.some((path) => !entries.has(path))) {
    const list = `git -c ${QUOTED} ls-tree -r --full-tree "$1"`;
    for (const entry of (await run(list, { args: [to.id] })).split('\n')) {
      entries.set(entry.slice(entry.indexOf('\t') + 1), entry);
    }
  }
  const noEntry = (path: string) => `0 ${'0'.repeat(to.id.length)}\t${path}`;
  const changed = new Set(files.map(({ path }) => path));
  const added = committed.filter(({ kind }) => kind === 'A').map(({ path }) => path);
  const absent = [...added, ...Array.from(current).filter((path) => !former.has(path))]
    .map((path) => ({ kind: 'A', path, entry: entries.get(path) ?? noEntry(path) }))
    .filter(({ path, entry }) => entry.startsWith('0 ') && !changed.has(path));
  const lines = [
    ...Array.from(paths, (path) => entries.get(path) ?? noEntry(path)),
    // An entry without a conflict has to go first.
    ...Array.from(current, noEntry),
    to.conflicts.trim(),
  ];
  return {
    files,
    absent,
    index: lines
      .filter(Boolean)
      .map((line) => `${line}\n`)
      .join(''),
  };
}

/** Returns the paths of the files with conflicts. */
const conflictsOf = ({ conflicts }: State): ReadonlySet<string> =>
  new Set(conflicts.match(/(?<=\t).+/g));

/** Returns a commit without files, which stands for what there is before the first one. */
export const emptyCommit = async ({ run }: Checkout): Promise<string> =>
  (await run('git commit-tree "$(git mktree < /dev/null)" < /dev/null', { env: AUTHOR })).trim();

/** Returns the files that differ between the commits of each pair. */
export async function compare(
  { run }: Checkout,
  pairs: readonly (readonly [from: string, to: string])[],
): Promise<FileChange[][]> {
  // Git takes the second commit for the parent of the first, and writes the first above each list.
  const input = pairs.map(([from, to]) => `${to} ${from}\n`).join('');
  const text = await run(COMPARE, { input });
  return text
    .split(/^[0-9a-f]{40,}\n/m)
    .slice(1)
    .map((list) =>
      Array.from(
        list.matchAll(/^:\d+ (\d+) \w+ (\w+) (.)\t(.+)$/gm),
        ([, mode = '', hash = '', kind = '', path = '']) => ({
          kind,
          path,
          entry: `${mode === '000000' ? '0' : mode} ${hash}\t${path}`,
        }),
      ),
    );
}

const COMPARE = `git -c ${QUOTED} diff-tree --stdin --always -r --raw --no-renames --no-abbrev`;
