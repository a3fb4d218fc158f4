/**
 * Brings the engineer's worktree and the run's copy of it together. Each can change at any time, and
 * neither loses anything: what can't be brought together is kept on a branch.
 */
import { readFile, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

import type { Worktree } from '../checkout/checkout.ts';
import {
  indexVersion,
  isSameLook,
  lookAtWorktree,
  type Refs,
  type WorktreeLook,
} from '../checkout/look.ts';
import { readablePath } from '../checkout/quotedPath.ts';
import {
  type Found,
  move,
  readCopy,
  readWorktree,
  type State,
  STATE_ENV,
  stateIn,
} from '../checkout/state.ts';
import { branchWord, commitOf, hasOwnCommits, keepOnBranch, lastRef } from './branches.ts';
import { fetchLargeFiles } from './fetchLargeFiles.ts';
import { fetchWork } from './fetchWork.ts';
import { type Pair, remember } from './pair.ts';
import { updateRepository, renewRepository } from './prepareCopy.ts';
import { reasonOf } from './reasonOf.ts';
import { markCheckedOut, mayChange, syncRefs, withBranch } from './refs.ts';
import { MERGE, OUTGOING } from './scripts.ts';
import { findUndone, noteUnfinished } from './undone.ts';

/** How often the engineer may change something while work is being moved. */
const TRIES = 5;

/**
 * Brings both sides together, as long as no command is running. If `isQuick`, that is only done if the
 * engineer has changed something. Returns whether any of their changes have come in.
 */
export async function syncPair(pair: Pair, isQuick = false): Promise<boolean> {
  const { worktree, memory } = pair;
  let hasNews = false;
  let failures = 0;
  let ours: Found | undefined;
  for (;;) {
    let look = await lookAtWorktree(worktree, pair.seen);
    const isAsLeft = pair.seen !== undefined && isSameLook(look, pair.seen);
    if (isQuick && isAsLeft) return hasNews;
    pair.isOut = true;
    const { state: theirs, isSame } = isAsLeft
      ? { state: memory.last, isSame: true }
      : await readWorktree(worktree, look);
    const isAgain = ours !== undefined;
    ours ??= await leaveBranch(pair, pair.latest ?? (await readOurs(pair)), look.refs);
    delete pair.latest;
    for (const path of ours.huge) {
      pair.tell(`${readablePath(path)} has more than 1 GB, so it stays in the agent's copy.`);
    }
    const state = await bringIn(pair, theirs, ours.state);
    hasNews ||= state !== ours.state;
    // What somebody saves while files are being read only shows the next time.
    const isQuiet = isSame && theirs.id === memory.last.id;
    try {
      look = await bringOut(pair, state, look);
    } catch (error) {
      // The engineer has changed something in the meantime, or it's a file that never reaches the copy.
      failures += 1;
      ours = { ...ours, state };
      if (failures < TRIES) continue;
      await keepBeside(pair, state, reasonOf(error));
    }
    const hasOtherRefs = await syncRefs(pair, look, withBranch(ours.look.refs, state));
    if (hasOtherRefs) await remember(pair);
    await markCheckedOut(pair, look);
    const { last, theirs: refs } = memory;
    const { head, branch } = last;
    // If the engineer takes back what has moved here, their branches are as they were before.
    const isMoved = hasOtherRefs || head !== look.head || branch !== look.branch;
    const seen = { ...look, refs, head, branch };
    pair.seen = isQuiet ? { ...seen, ...(isMoved && { refsVersion: undefined }) } : undefined;
    if (isQuiet || isAgain || !pair.isOut) break;
    ours = { ...ours, state, look: { ...ours.look, refs: memory.ours } };
  }
  if (pair.isOut && !pair.waiting) pair.written.clear();
  return hasNews;
}

/** The same at the end of a run, when nothing may be left halfway. */
export async function finishPair(pair: Pair): Promise<void> {
  await keepRepositories(pair);
  for (const { moved } of [pair.copy, pair.worktree]) moved.clear();
  await syncPair(pair);
  if (!pair.waiting) return;
  await pair.copy.run(END_REBASE);
  await syncPair(pair);
}

/** The worktree can't take every rebase. */
const END_REBASE = `
[ -d "$dir/rebase-merge" ] || exit 0
git rebase --abort || git rebase --quit
`;

/**
 * Keeps the commits of repositories that a command has added as they are, because the worktree only gets
 * their names.
 */
async function keepRepositories({ copy, name, tell }: Pair): Promise<void> {
  for (const path of (await copy.run(LIST_REPOSITORIES)).split('\0').filter(Boolean)) {
    const branch = `${name}.${branchWord(path)}`;
    await copy.run(FETCH_REPOSITORY, { args: [path, `+HEAD:refs/heads/${branch}`] });
    tell(
      `${path} is a git repository itself, so its files aren't in the worktree, but on the branch ${branch}.`,
    );
  }
}

const FETCH_REPOSITORY = 'git fetch -q --no-tags --no-write-fetch-head "./$1" "$2"';

/** Leaves out those in which nothing has been committed since they were cloned, and those with their own copy. */
const LIST_REPOSITORIES = `
git ls-files -s -z | tr '\\n\\0' '\\0\\n' | sed -n 's/^160000 [^	]*	//p' | while IFS= read -r path; do
  [ -e "$path/.git" ] || continue
  unset GIT_DIR GIT_WORK_TREE
  [ ! -e "$(git -C "$path" rev-parse --absolute-git-dir)/kelvo-index" ] || continue
  [ ! "$(git -C "$path" rev-list -n 1 HEAD --not --remotes)" ] || printf '%s\\0' "$path"
done
`;

/** Reads what the copy contains, whatever commands have done to it. */
export async function readOurs(pair: Pair): Promise<Found> {
  const { copy, memory, written } = pair;
  const read = () => readCopy(copy, new Set(written.keys()));
  return await read()
    .catch(async () => {
      await copy.run(UNLOCK);
      await updateRepository(pair);
      return await read();
    })
    .catch(async () => {
      // A command or a crash has damaged the repository.
      await renewRepository(pair);
      await move(copy, memory.last, memory.last);
      return await read();
    });
}

/** Git can't read files without permissions, and waits forever for what a pipe contains. */
const UNLOCK = `
chmod -R u+rwX .
find . ~ -type p -exec rm -f {} +
`;

/** Puts the run's work on a branch of its own if it has checked out another one of the engineer's. */
async function leaveBranch(pair: Pair, found: Found, theirs: Refs): Promise<Found> {
  const { copy, name } = pair;
  const { branch, head } = found.state;
  if (await mayCheckOut(pair, found.state, theirs)) return found;
  const known = theirs.get(branch);
  const word = branchWord(branch.replace('refs/heads/', ''));
  const kept = await keepOnBranch(copy, `${name}.${word}`, head);
  await copy.run(LEAVE_BRANCH, { args: [branch, `refs/heads/${kept}`, known ?? ''] });
  return await readOurs(pair);
}

/** Returns whether a run may work on this branch: one of its own, or any while it is as the engineer has it. */
const mayCheckOut = async (pair: Pair, { branch, head }: State, theirs: Refs): Promise<boolean> =>
  head === '' || theirs.get(branch) === head || (await mayChange(pair, branch, theirs));

const LEAVE_BRANCH = `
git symbolic-ref HEAD "$2" && if [ "$3" ]; then git update-ref "$1" "$3"; else git update-ref -d "$1"; fi
`;

/** Returns what the copy contains afterwards. */
async function bringIn(pair: Pair, theirs: State, ours: State): Promise<State> {
  const { copy } = pair;
  const { last } = pair.memory;
  if (theirs.id === last.id) return ours;
  let next = theirs;
  if (ours.id !== last.id && ours.id !== theirs.id) {
    const output = await copy.run(MERGE, { args: [last.id, ours.id, theirs.id], env: STATE_ENV });
    next = stateIn(output);
    const conflicts = output.split('\n').slice(3).filter(Boolean);
    if (conflicts.length > 0) {
      // Otherwise, the run goes on with what it has.
      if (!(await fetchState(pair, ours))) return ours;
      const kept = await keepApart(pair, ours);
      pair.tell(
        `The engineer and the agent have both changed the same place, in ${conflicts.slice(0, 5).join(', ')}. The engineer's version is kept, and the agent's is on the branch ${kept}.`,
      );
    }
  }
  if (next.id !== ours.id) await move(copy, ours, next);
  await noteTheirs(pair, theirs);
  return next.id === ours.id ? ours : next;
}

/** Has to be called once the copy has what the engineer has changed. */
export async function noteTheirs(pair: Pair, theirs: State): Promise<void> {
  const { worktree, memory } = pair;
  const { last, unfinished } = memory;
  if (theirs.head !== '' && theirs.head !== last.head) memory.reviewed = theirs.head;
  if (theirs.branch !== last.branch) memory.chosen = theirs.branch;
  await noteUnfinished(worktree, unfinished, last, theirs);
  await remember(pair, theirs);
}

/**
 * Brings out what the copy contains, unless git refuses it. Returns how the worktree then looks. Rejects if
 * it can't take that, for example because the engineer changes something meanwhile.
 */
async function bringOut(pair: Pair, ours: State, look: WorktreeLook): Promise<WorktreeLook> {
  const { worktree, memory, written } = pair;
  const { last } = memory;
  if (ours.id === last.id || !(await fetchState(pair, ours))) return look;
  // Commands can have forged what the copy's git has said about a merge.
  if (!(await mayCheckOut(pair, ours, look.refs))) throw new Error('it is on another branch');
  const states = [last, ours].flatMap(({ id, head, branch }) => [id, head, branch]);
  const names = [...written].flatMap(([path, all]) => all.map((name) => `${name}\t${path}`));
  const args = [...states, names.join('\n'), look.nested.join('\n')];
  const options = { args, input: [...written.keys()].join('\n'), env: STATE_ENV };
  const id = await worktree.run(OUTGOING, options).catch(async (error) => {
    await keepBeside(pair, ours, reasonOf(error));
    return last.id;
  });
  const state = { ...ours, id: id.trim() };
  if (state.id === last.id) return look;
  await keepRewritten(pair, state);
  await keepUndone(pair, state);
  if (state.branch && !look.refs.has(state.branch)) memory.own.add(state.branch);
  const index = await withLock(worktree, look.index, async () => {
    await move(worktree, last, state);
    return indexVersion(worktree);
  });
  await remember(pair, state);
  pair.waiting = '';
  return { ...look, index };
}

/** Says whose lock it is, in case the program is killed. */
const LOCK_TEXT = 'kelvo';
const LOCK_TRIES = 20;

/** Does something while no git command of the engineer's can write the index, if that is still the same. */
async function withLock<Result>(
  worktree: Worktree,
  index: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const lock = join(worktree.dir, 'index.lock');
  for (let tries = 1; ; tries += 1) {
    try {
      await writeFile(lock, LOCK_TEXT, { flag: 'wx' });
      break;
    } catch {
      if (tries === LOCK_TRIES) throw new Error("another git command hasn't finished");
      await wait(50);
    }
  }
  try {
    if (indexVersion(worktree) !== index) throw new Error('the index has changed');
    return await work();
  } finally {
    await rm(lock, { force: true });
  }
}

/** Removes the locks of a program that was killed. */
export async function removeLocks({ dir, common }: Worktree, name: string): Promise<void> {
  const lock = join(dir, 'index.lock');
  const text = await readFile(lock, 'utf8').catch(() => '');
  if (text === LOCK_TEXT) await rm(lock, { force: true });
  await rm(join(common, `${lastRef(name)}.lock`), { force: true });
  for (const path of [join(dir, 'HEAD.lock'), join(common, `refs/heads/${name}.lock`)]) {
    const found = await stat(path).catch(() => undefined);
    if (found && Date.now() - found.mtimeMs > HELD_MS) await rm(path, { force: true });
  }
}

/** These may be the engineer's, but no git command holds one for that long. */
const HELD_MS = 60_000;

/** Fetches what the copy contains. Returns whether git has taken it. Otherwise, this says why. */
async function fetchState(pair: Pair, state: State): Promise<boolean> {
  const { copy, original, memory } = pair;
  try {
    const isNew = state.head !== '' && state.head !== memory.last.head;
    await fetchWork(pair, [state.id, ...(isNew ? [state.head] : [])]);
    await fetchLargeFiles(copy, original.largeFiles);
    return true;
  } catch (error) {
    pair.tell(`The agent's latest work can't come out of its copy: ${reasonOf(error)}`);
    pair.isOut = false;
    return false;
  }
}

/**
 * Keeps a state on a branch that both sides get. If it `isWaiting` for the worktree, the next state takes its
 * place. Returns the branch's name.
 */
async function keepApart(pair: Pair, state: State, isWaiting = false): Promise<string> {
  const { worktree, name, memory } = pair;
  const commit = await commitOf(worktree, state);
  const kept = await keepOnBranch(worktree, `${name}.apart`, commit, pair.waiting);
  memory.own.add(`refs/heads/${kept}`);
  pair.waiting = isWaiting ? commit : '';
  return kept;
}

/** Keeps what the copy contains on a branch, because nobody knows what has changed in the worktree since. */
export async function keepAll(pair: Pair): Promise<void> {
  const { state } = await readOurs(pair);
  if (!(await fetchState(pair, state))) {
    throw new Error("The agent's latest work can't come out of its copy.");
  }
  await keepBeside(pair, state, 'it has changed since');
}

async function keepBeside(pair: Pair, ours: State, why: string): Promise<void> {
  const kept = await keepApart(pair, ours, true);
  pair.tell(
    `The worktree can't take the agent's work (${why}). So it isn't there, but on the branch ${kept}.`,
  );
}

/** Keeps the engineer's last commit if the run has rewritten it. */
async function keepRewritten({ worktree, name, memory }: Pair, now: State): Promise<void> {
  const { reviewed, last } = memory;
  if (reviewed === '' || now.head === last.head || now.head === '') return;
  if (!(await hasOwnCommits(worktree, reviewed, now.head, last.branch.replace('refs/heads/', ''))))
    return;
  await keepOnBranch(worktree, `${name}.was-${reviewed.slice(0, 10)}`, reviewed);
}

/** Keeps what the engineer hadn't committed if the run has overwritten it. */
async function keepUndone({ worktree, name, memory, tell }: Pair, now: State): Promise<void> {
  const { last, unfinished } = memory;
  const path = await findUndone(worktree, unfinished, last, now);
  if (path === undefined) return;
  const kept = await keepOnBranch(worktree, `${name}.undone`, await commitOf(worktree, last, path));
  tell(
    `The agent has undone changes that weren't committed, for example in ${path}. They are on the branch ${kept}.`,
  );
}
