/** Changes that the engineer hasn't committed, and a run has taken back. */
import type { Checkout } from './checkout.ts';
import { compare, emptyCommit, type FileChange } from './compareStates.ts';
import { QUOTED } from './quotedPath.ts';
import type { State } from './state.ts';

/** Returns the files that differ from the last commit. */
export async function findUnfinished(
  checkout: Checkout,
  { id, head }: State,
): Promise<ReadonlySet<string>> {
  const [files = []] = await compare(checkout, [[head ?? (await emptyCommit(checkout)), id]]);
  return new Set(files.map(({ path }) => path));
}

/**
 * Returns one of these files if the step from `last` to `now` takes it back to the commit that it had in
 * `theirs`, or removes it. All of them had changes there.
 */
export async function findUndone(
  worktree: Checkout,
  theirs: State,
  last: State,
  now: State,
  changes: readonly FileChange[],
): Promise<string | undefined> {
  const uncommitted = await findUnfinished(worktree, { ...now, head: theirs.head });
  const removed = (await worktree.run(LIST_REMOVED, { args: [last.id, now.id] })).split('\n');
  return changes.find(({ path }) => removed.includes(path) || !uncommitted.has(path))?.path;
}

/** Without files that only have another name now. */
const LIST_REMOVED = `git -c ${QUOTED} diff-tree -r -M --diff-filter=D --name-only "$1" "$2"`;
