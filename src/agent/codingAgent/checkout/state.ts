/**
 * What a checkout contains, as one commit. Its folders are `files`; `index`, which is what is staged;
 * `conflicts`; and `doing`, git's own notes of a merge or rebase in progress. The same content has the same
 * name on both sides, so nothing has to be compared to see that they agree.
 */
import { lstat } from 'node:fs/promises';

import { withoutFilters } from '../git/filters.ts';
import type { Checkout, Copy, Worktree } from './checkout.ts';
import { findFiltered } from './filtered.ts';
import { type Look, lookAt } from './look.ts';
import { pathIn, plainPath, readablePath } from './quotedPath.ts';
import { MOVE, STORE_STATE } from './scripts.ts';

export interface State {
  readonly id: string;
  /** The last commit. Empty if there is none. */
  readonly head: string;
  /** The branch that is checked out, like `refs/heads/main`. Empty if there is none. */
  readonly branch: string;
  /** The names of all its folders but `files`, or something else that no other state has. */
  readonly rest: string;
}

/** What a checkout contains before anybody has read it. */
export const NONE: State = { id: '', head: '', branch: '', rest: '' };

/** Those of a rebase that name programs, options or other branches are left out. */
const REBASE =
  'amend author-script autostash current-fixups done end git-rebase-todo head-name interactive message message-fixup message-squash msgnum onto orig-head patch quiet signoff stopped-sha verbose';

/** Git's notes of what is in progress. */
const DOING = [
  'MERGE_HEAD MERGE_MODE MERGE_MSG CHERRY_PICK_HEAD REVERT_HEAD REBASE_HEAD',
  'sequencer/abort-safety sequencer/head sequencer/todo',
  ...REBASE.split(' ').map((name) => `rebase-merge/${name}`),
].join(' ');

/** What the scripts for states need. The author is always the same, and so is the name of the same content. */
export const STATE_ENV = {
  DOING,
  GIT_AUTHOR_NAME: 'Kelvo',
  GIT_AUTHOR_EMAIL: 'kelvo@localhost',
  GIT_AUTHOR_DATE: '1000000000 +0000',
  GIT_COMMITTER_NAME: 'Kelvo',
  GIT_COMMITTER_EMAIL: 'kelvo@localhost',
  GIT_COMMITTER_DATE: '1000000000 +0000',
};

/** Returns the state that a script has printed. */
export function stateIn(output: string): State {
  const [, id, branch = '', head = '', rest = id] =
    /^([0-9a-f]{40,})\nbranch (refs\/heads\/\S+|)\nhead ([0-9a-f]*)(?:\nrest (.*))?$/m.exec(
      output,
    ) ?? [];
  if (id === undefined || rest === undefined) throw new Error('Git gave no state.');
  return { id, head, branch, rest };
}

/** Brings a checkout from one state to another. Rejects if its files aren't as in the first one any more. */
export async function move(
  { run }: Checkout,
  from: State,
  to: State,
  timeoutMs?: number,
): Promise<void> {
  const onlyFiles =
    from.id !== to.id &&
    from.rest === to.rest &&
    from.head === to.head &&
    from.branch === to.branch;
  const args = [from, to].flatMap(({ id, head, branch }) => [id, head, branch]);
  await run(MOVE, {
    args: [...args, onlyFiles ? 'yes' : ''],
    env: STATE_ENV,
    ...(timeoutMs && { timeoutMs }),
  });
}

/** Makes the copy the same as a state, whatever it contains. What git ignores there stays. */
export const fillCopy = (copy: Copy, to: State): Promise<void> => move(copy, NONE, to, FILL_MS);

const FILL_MS = 15 * 60_000;

/** What a state needs to know of a look. */
type Changes = Pick<Look, 'branch' | 'head' | 'changed' | 'gone'>;

const without = ({ changed, gone, ...rest }: Changes, leftOut: ReadonlySet<string>): Changes => ({
  ...rest,
  changed: changed.filter((path) => !leftOut.has(path)),
  gone: gone.filter((path) => !leftOut.has(path)),
});

/** Stores what is checked out, with these changes since the last time. */
async function storeState(
  { run }: Checkout,
  { branch, head, changed, gone }: Changes,
  env: Readonly<Record<string, string>> = {},
): Promise<State> {
  const removed = new Set(gone);
  const list = (paths: readonly string[]) => paths.map((path) => `${path}\n`).join('');
  const options = {
    args: [branch, head, list(gone)],
    input: list(changed.filter((path) => !removed.has(path))),
    env: { ...STATE_ENV, ...env },
  };
  return stateIn(await run(STORE_STATE, options));
}

/**
 * Returns the large files among these that stay where they are. Most have already moved once: some grow all
 * the time, such as logs, and each version would be stored as a whole. The `huge` ones never move.
 */
async function findLarge(
  { run, moved }: Checkout,
  changed: readonly string[],
): Promise<{ staying: readonly string[]; huge: readonly string[] }> {
  const find = async (paths: readonly string[], megabytes: number) => {
    if (paths.length === 0) return [];
    const names = new Map(paths.map((path) => [`./${readablePath(path)}`, path]));
    const found = await run(FIND_LARGER, { args: [`+${megabytes * 2048}`, ...names.keys()] });
    return found.split('\0').flatMap((name) => names.get(name) ?? []);
  };
  const large = await find(changed.slice(0, MAX_CHECKED), 10);
  const huge = await find(large, 1024);
  const staying = large.filter((path) => moved.has(path) || huge.includes(path));
  large.forEach((path) => moved.add(path));
  return { staying, huge };
}

/** Among more files than that, a large one moves each time. */
const MAX_CHECKED = 1000;

/** Its first argument is a number of blocks of 512 bytes. */
const FIND_LARGER =
  'size=$1; shift; find "$@" -prune -type f -size "$size" -print0 2> /dev/null || true';

/** Larger ones stay where they are. */
const MAX_IGNORED_BYTES = 1024 * 1024;
const MAX_IGNORED_FILES = 1000;

/**
 * Reads what the engineer's worktree contains, also small files that git ignores: a command may need their
 * `.env`. A file that needs a filter stays as it was. `isSame` is false if anything has changed.
 */
export async function readWorktree(
  worktree: Worktree,
  look: Look,
): Promise<{ state: State; isSame: boolean }> {
  const { changed, ignored } = look;
  const files = ignored.slice(0, MAX_IGNORED_FILES).map(async (path) => {
    const found = await lstat(pathIn(worktree.root, plainPath(path))).catch(() => undefined);
    return found?.isFile() && found.size <= MAX_IGNORED_BYTES ? [path] : [];
  });
  const all = [...changed, ...(await Promise.all(files)).flat()];
  const { staying } = await findLarge(worktree, all);
  const leftOut = new Set([...(await findFiltered(worktree, all)), ...staying]);
  const changes = without({ ...look, changed: all }, leftOut);
  return { state: await storeState(worktree, changes), isSame: changes.changed.length === 0 };
}

/** What the run's copy contains. */
export interface Found {
  readonly state: State;
  /** Files that are too large for it. */
  readonly huge: readonly string[];
  readonly look: Look;
}

/**
 * Reads what the run's copy contains. What commands have changed in files that git ignores isn't part of
 * it, unless their names are in `written`.
 */
export async function readCopy(
  copy: Copy,
  written: ReadonlySet<string> = new Set(),
): Promise<Found> {
  const { filters } = copy;
  // One of them may not work there.
  const unfiltered = withoutFilters(filters);
  const lookAgain = () =>
    lookAt(copy).catch(async (error: unknown) => {
      if (filters.length === 0) throw error;
      return await lookAt(copy, unfiltered);
    });
  let look = await lookAgain();
  if (look.nested.length > 0) {
    await copy.run(ENTER, { args: look.nested.map(readablePath) });
    look = await lookAgain();
  }
  const input = look.changed.join('\n');
  const ignored = input && (await copy.run(LIST_IGNORED, { input }));
  const { staying, huge } = await findLarge(copy, look.changed);
  const leftOut = new Set([
    ...ignored.split('\n').filter((path) => !written.has(path)),
    ...staying,
  ]);
  const own = without(look, leftOut);
  const changes = { ...own, changed: [...new Set([...own.changed, ...written])] };
  const state = await storeState(copy, changes).catch(async (error: unknown) => {
    if (filters.length === 0) throw error;
    const filtered = await findFiltered(copy, changes.changed);
    return await storeState(copy, without(changes, filtered), unfiltered);
  });
  return { state, huge, look };
}

/** Fails if a link has taken the place of a folder, and then nothing counts as ignored here. */
const LIST_IGNORED = 'git check-ignore --stdin 2> /dev/null || true';

/**
 * Git doesn't look into repositories that somebody has created inside, unless it knows one of their
 * files. A submodule stays one.
 */
const ENTER = `
export GIT_LITERAL_PATHSPECS=1
for path; do
  path=\${path%/}
  case $(git ls-files -s -- "$path") in
    160000*) first=$path ;;
    *)
      first=$(unset GIT_DIR GIT_WORK_TREE; git -C "$path" ls-files -co --exclude-standard -z | tr '\\n\\0' '\\0\\n' | head -n 1)
      [ "$first" ] || continue
      first=$path/$first ;;
  esac
  GIT_INDEX_FILE=$dir/kelvo-index git update-index --add -- "$first"
done
true
`;
