/**
 * What a checkout contains, as one commit: its files, the last commit, and what is being merged. The
 * same content has the same name on both sides, so nothing has to be compared to see that they agree.
 */
import { ADD_CHANGED, changedFiles } from './addChanged.ts';
import type { Checkout } from './checkout.ts';
import { findFiltered, findIgnored, withoutFilters } from './leftOut.ts';
import { type Look, lookAt } from './lookAt.ts';

export interface State {
  /** A commit whose files are all those that git doesn't ignore. */
  readonly id: string;
  /** What is checked out. Undefined before the first commit. */
  readonly head: string | undefined;
  /** The commits that are being merged or picked, by the names that git gives them. */
  readonly others: ReadonlyMap<string, string>;
  /** The files with conflicts, as git lists them. */
  readonly conflicts: string;
}

/** Always the same, and so is the name of a state with the same content. */
export const AUTHOR = {
  GIT_AUTHOR_NAME: 'Kelvo',
  GIT_AUTHOR_EMAIL: 'kelvo@localhost',
  GIT_AUTHOR_DATE: '1000000000 +0000',
  GIT_COMMITTER_NAME: 'Kelvo',
  GIT_COMMITTER_EMAIL: 'kelvo@localhost',
  GIT_COMMITTER_DATE: '1000000000 +0000',
};

/** Adds the files that have changed to a copy of git's index, unless everything is committed. */
const READ_STATE = `
index=$1 tree=$2 unfinished=$3 gone=$4
shift 4
[ ! -e "$index.lock" ] || rm -f "$index.lock"
if [ -f "$dir/index" ]; then cp -p "$dir/index" "$index"; else rm -f "$index"; fi || exit
[ "$tree" ] || {
  export GIT_INDEX_FILE="$index"
  ${ADD_CHANGED}
  tree=$(git write-tree) || exit
}
store() { git -c i18n.commitEncoding=UTF-8 commit-tree "$tree" "$@"; }
if [ "$unfinished" ]; then printf %s "$unfinished" | store "$@"; else store "$@"; fi
`;

/**
 * Files that have changed and need one of the engineer's filters are only part of it in the copy, and
 * only if the filter works there. `known` is the latest look, if there has just been one.
 */
export async function readState(checkout: Checkout, known?: Look): Promise<State> {
  const look = known ?? (await lookAt(checkout));
  const { filters, isCopy } = checkout;
  const { changed } = look;
  if (!isCopy) {
    const left = [
      ...(await findIgnored(checkout, changed)),
      ...(await findFiltered(checkout, changed, filters)),
    ];
    return await read(checkout, look, left);
  }
  return await read(checkout, look, []).catch(async (error: unknown) => {
    if (filters.length === 0) throw error;
    const left = await findFiltered(checkout, changed, filters);
    return await read(checkout, look, left, withoutFilters(filters));
  });
}

async function read(
  { run, spareIndex }: Checkout,
  look: Look,
  leftOut: readonly string[],
  settings: Readonly<Record<string, string>> = {},
): Promise<State> {
  const { head, isClean, unfinished } = look;
  const { gone, others: input } = changedFiles(look, leftOut);
  const others = Array.from(unfinished.matchAll(OTHER), ([, , commit = '']) => commit);
  const parents = [...(head ? [head] : []), ...others];
  const id = await run(READ_STATE, {
    args: [
      spareIndex,
      isClean && head ? `${head}^{tree}` : '',
      unfinished,
      gone,
      ...parents.flatMap((commit) => ['-p', commit]),
    ],
    env: { ...AUTHOR, ...settings },
    input,
  });
  return stateOf(id.trim(), parents, unfinished);
}

/** Reads a state that is already known, by its name or that of a ref. */
export async function findState({ run }: Checkout, name: string): Promise<State> {
  const text = await run('git cat-file --batch', { input: `${name}\n` });
  const [, id = '', parents = '', unfinished = ''] =
    /^([0-9a-f]+) commit \d+\ntree .+\n((?:parent .+\n)*)[^]*?\n\n([^]*)$/.exec(text) ?? [];
  return stateOf(id, parents.match(/[0-9a-f]{40,}/g) ?? [], unfinished);
}

/** Returns the latest commit that both have, as if nothing had changed since. Rejects if there is none. */
export async function findShared(copy: Checkout, worktree: Checkout): Promise<State> {
  const head = (await worktree.run('git rev-parse HEAD')).trim();
  const id = (await copy.run('git merge-base HEAD "$1"', { args: [head] })).trim();
  return stateOf(id, [id], '');
}

const OTHER = /^([A-Z_]+_HEAD) ([0-9a-f]+)$/gm;

/** What a copy's state says was written by commands, so only what git itself would write counts. */
function stateOf(id: string, parents: readonly string[], unfinished: string): State {
  if (!/^[0-9a-f]{40,}$/.test(id)) throw new Error('Git gave no state.');
  return {
    id,
    head: parents[0],
    others: new Map(
      Array.from(unfinished.matchAll(OTHER)).flatMap(([, name = '', commit = '']) =>
        parents.includes(commit) ? [[name, commit] as const] : [],
      ),
    ),
    conflicts: (unfinished.match(/^(?:100644|100755|120000) [0-9a-f]{40,} [123]\t.+$/gm) ?? [])
      .map((line) => `${line}\n`)
      .join(''),
  };
}

/**
 * Returns what comes from putting together two changed checkouts, or undefined if that takes a person.
 * `last` is what both had before. Nothing is written to any file.
 */
export async function mergeStates(
  { run }: Checkout,
  last: State,
  ours: State,
  theirs: State,
): Promise<State | undefined> {
  const isPlain = [last, ours, theirs].every(
    ({ others, conflicts }) => others.size === 0 && conflicts === '',
  );
  const heads = new Set([ours.head, theirs.head].filter((head) => head !== last.head));
  if (!isPlain || heads.size > 1) return undefined;
  const [head = last.head] = heads;
  const args = [last.id, ours.id, theirs.id, head ?? ''];
  return await run(MERGE, { args, env: AUTHOR }).then(
    (id) => stateOf(id.trim(), head === undefined ? [] : [head], ''),
    () => undefined,
  );
}

/** Git can do this since version 2.38. */
const MERGE = `
base=$(git commit-tree "$1^{tree}" -m base) || exit
ours=$(git commit-tree "$2^{tree}" -p "$base" -m ours) || exit
theirs=$(git commit-tree "$3^{tree}" -p "$base" -m theirs) || exit
tree=$(git merge-tree --write-tree "$ours" "$theirs" 2> /dev/null) || exit
git commit-tree "$tree" \${4:+-p "$4"} -m ''
`;
