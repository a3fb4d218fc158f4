/**
 * Moves work between the engineer's worktree and the run's copy of it. Each side can change at any time,
 * and neither loses anything: what can't be brought together is kept on a branch.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';

import { commitOf, hasOwnCommits, keepOnBranch, lastRef, theirsRef } from './branches.ts';
import type { Checkout, EngineersCheckout } from './checkout.ts';
import { compareStates, type FileChange } from './compareStates.ts';
import { fetchLargeFiles } from './fetchLargeFiles.ts';
import { fetchWork } from './fetchWork.ts';
import { handOutNested, handOutTips } from './handOutRest.ts';
import { findInTheWay } from './inTheWay.ts';
import { type Look, lookAt, traceOf } from './lookAt.ts';
import { mendCopy, removeLocks, returnToBranch } from './mendCopy.ts';
import { isAsMoved, moveTo } from './moveTo.ts';
import type { Original } from './prepareCopy.ts';
import { plainPath } from './quotedPath.ts';
import { reasonOf } from './reasonOf.ts';
import { findState, mergeStates, readState, type State } from './state.ts';
import { findUndone, findUnfinished } from './undone.ts';

export interface HandOver {
  /** Reads what the copy contains now. */
  read(): Promise<State>;
  /** Brings in what the engineer has changed. */
  takeIn(): Promise<unknown>;
  /**
   * Brings out everything that the run has done. Returns false if git refuses it, so that it stays in
   * the copy.
   */
  handOut(): Promise<boolean>;
  /** The same, but only if the run has committed since the last time. */
  handOutCommits(): Promise<unknown>;
  /** The same after the run has ended, also if it was on another branch or in a rebase. */
  finish(): Promise<boolean>;
}

interface HandOverParts {
  readonly copy: Checkout;
  /** The copy's repository, also if a command has removed a submodule's folder. */
  readonly repository: Checkout;
  readonly worktree: EngineersCheckout;
  readonly original: Original;
  /** What the names of the run's branches begin with. */
  readonly name: string;
  /** What both sides contain. */
  readonly last: State;
  /** The worktree's trace when it was as in `last`, if that is known. */
  readonly seen: string | undefined;
  /** Called with what the engineer and the agent have to know. */
  readonly tell: (note: string) => void;
  /** Called when the engineer's changes come in. */
  readonly onTakenIn: () => void;
}

/** How often the engineer may change something while work is being moved. */
const TRIES = 5;

/** Git only takes that long if something in the copy holds it up, or if there are millions of files. */
const STUCK_MS = 60_000;

export function createHandOver(parts: HandOverParts): HandOver {
  const { copy, repository, worktree, original, name, tell } = parts;
  let { last, seen } = parts;
  let { branch } = original;
  let lastHead = last.head;
  /** What the engineer had there when their last change came in, and which of it wasn't committed. */
  let theirs = last;
  let unfinished: ReadonlySet<string> | undefined;
  /** The latest state of it that is kept on a branch, because the run has undone some. */
  let undone = '';
  /** Folders that have come out as links to the commit of another repository. */
  const linked = new Set<string>();
  /** The run's latest commit that the worktree couldn't take. */
  let waiting = '';

  async function setLast(state: State): Promise<void> {
    await keepState(worktree, name, state);
    last = state;
  }

  const lender = () => ({ worktree, objects: original.objects[0] ?? '', last: last.id });
  const mend = () => mendCopy(copy, original, last.head);
  const handOutBranches = (head?: string) =>
    handOutTips(repository, { lender: lender(), name, tell }, branch, head);

  /** Looks at the copy, also if a command has removed permissions or its repository. */
  async function lookAtCopy<Result>(read: (look: Look) => Promise<Result>): Promise<Result> {
    try {
      return await read(await lookAt(copy, { timeoutMs: STUCK_MS }));
    } catch {
      await mend();
      return await read(await lookAt(copy));
    }
  }

  const readCopy = () => lookAtCopy(async (look) => ({ look, state: await readState(copy, look) }));

  /** Returns whether the engineer works on something else there, or is in the middle of a rebase. */
  async function isElsewhere(current: string): Promise<boolean> {
    if (current === branch) return false;
    const find = { args: [`refs/heads/${branch}`] };
    const isThere = (await worktree.run('git rev-parse -q --verify "$1" || true', find)) !== '';
    if (isThere || branch === '' || current === '') return true;
    // They have renamed it.
    branch = current;
    return false;
  }

  async function takeIn(): Promise<void> {
    const look = await lookAt(worktree);
    const trace = await traceOf(look, worktree.root);
    if (trace === seen || (await isElsewhere(look.branch))) return;
    const found = await readState(worktree, look);
    if (found.id !== last.id) await bringIn(found);
    seen = trace;
  }

  async function bringIn(found: State): Promise<void> {
    theirs = found;
    unfinished = undefined;
    const { state: ours } = await readCopy();
    const isOnlyTheirs = ours.id === last.id;
    const both = isOnlyTheirs ? theirs : await mergeStates(copy, last, ours, theirs);
    if (both === undefined) {
      const fetched = await fetchState(ours);
      // The run goes on with what it has.
      if (fetched === undefined) return;
      const kept = await keepApart(fetched);
      tell(
        `The worktree and the agent's copy have both changed, in ways that don't fit together. The worktree's version is kept, and the agent's is on the branch ${kept}.`,
      );
    }
    parts.onTakenIn();
    await moveTo(copy, ours, both ?? theirs);
    if (theirs.head !== undefined && theirs.head !== last.head) {
      await worktree.run(SET_REF, { args: [theirsRef(name), theirs.head] });
    }
    await setLast(theirs);
  }

  /**
   * Fetches what the copy contains, and returns it as git has checked it. Returns undefined if git
   * refuses it.
   */
  async function fetchState({ id, head, conflicts }: State): Promise<State | undefined> {
    const wanted = {
      commits: head === undefined || head === last.head ? [id] : [id, head],
      files: conflicts.match(/[0-9a-f]{40,}/g) ?? [],
    };
    try {
      await fetchWork(copy, lender(), wanted).catch(async () => {
        // The copy may not know any more where it borrows from.
        await mend();
        await fetchWork(copy, lender(), wanted);
      });
      await fetchLargeFiles(repository, original.largeFiles);
      return await findState(worktree, id);
    } catch (error) {
      const why = reasonOf(error);
      tell(`The agent's latest work can't come out of its copy: ${why}`);
      return undefined;
    }
  }

  /**
   * Keeps what has been fetched on a branch that both sides get. If it `isWaiting` for the worktree, the
   * next state takes its place. Returns the branch's name.
   */
  async function keepApart(state: State, isWaiting = false): Promise<string> {
    const commit = await commitOf(worktree, state);
    const kept = await keepOnBranch(worktree, `${name}.apart`, commit, waiting);
    waiting = isWaiting ? commit : '';
    await copy.run('git branch -q -f --no-track "$1" "$2" || true', { args: [kept, commit] });
    return kept;
  }

  /** Notes how the worktree looks after a move. */
  async function lookAgain(): Promise<void> {
    const trace = await traceOf(await lookAt(worktree), worktree.root);
    // If not, the engineer has changed something in the meantime, which comes in next.
    seen = (await isAsMoved(worktree)) ? trace : undefined;
  }

  async function handOut(isEnd = false): Promise<boolean> {
    for (let tries = 1; ; tries += 1) {
      await takeIn();
      const { look, state: found } = await readCopy();
      lastHead = found.head;
      const isChanged = found.id !== last.id;
      const isApart = isChanged && (await isCopyElsewhere(look));
      if (isApart && isEnd) {
        // The engineer has moved their branch since `finish` looked.
        if (tries === TRIES || !(await leaveElsewhere())) return false;
        continue;
      }
      const isNew = isChanged && !isApart;
      const now = isNew ? await fetchState(found) : last;
      if (now === undefined) return false;
      const isDone = await handOutBranches(now.head);
      if (!isNew) return isDone;
      const step = await compareStates(worktree, last, now);
      linksIn(step.files).forEach((path) => linked.add(path));
      const obstacle = await findObstacle([...step.files, ...step.absent]);
      if (obstacle !== undefined) {
        await keepBeside(now, obstacle);
        return isDone;
      }
      try {
        await keepRewritten(now);
        await keepUndone(now, step.files);
        await moveTo(worktree, last, now, step);
        await setLast(now);
        if (!isEnd) await lookAgain();
        return isDone;
      } catch (error) {
        // The engineer has changed something in the meantime.
        seen = undefined;
        if (tries < TRIES) continue;
        // Or it's a file that never reaches the copy.
        const [why = ''] = reasonOf(error).split('\n', 1);
        await keepBeside(now, `The worktree can't take the agent's work (${why}).`);
        return isDone;
      }
    }
  }

  async function keepBeside(state: State, why: string): Promise<void> {
    const kept = await keepApart(state, true);
    tell(`${why} So the agent's work isn't there, but on the branch ${kept}.`);
  }

  /** Returns why the worktree can't take the run's work now, if there is a reason. */
  async function findObstacle(changes: readonly FileChange[]): Promise<string | undefined> {
    const [lock, current = ''] = (await worktree.run(WAIT_FOR_LOCK)).split('\n');
    if (lock !== '') return "Another git command hasn't finished in the worktree.";
    if (await isElsewhere(current)) {
      return 'Something else is checked out in the worktree, or a rebase is in progress there.';
    }
    const path = await findInTheWay(worktree.root, changes);
    return path && `The worktree contains ${path}, which would be lost.`;
  }

  /** Keeps the engineer's last commit if the run has rewritten it. */
  async function keepRewritten(now: State): Promise<void> {
    if (now.head === last.head || now.head === undefined) return;
    const find = { args: [theirsRef(name)] };
    const commit = (await worktree.run('git rev-parse -q --verify "$1" || true', find)).trim();
    if (commit === '' || !(await hasOwnCommits(worktree, commit, now.head, branch))) return;
    await keepOnBranch(worktree, `${name}.was-${commit.slice(0, 10)}`, commit);
  }

  /**
   * Keeps what the engineer hadn't committed if the run has undone it, for example with `git reset
   * --hard`.
   */
  async function keepUndone(now: State, changes: readonly FileChange[]): Promise<void> {
    unfinished ??= await findUnfinished(worktree, theirs);
    const touched = changes.filter(({ path }) => unfinished?.has(path));
    const path = touched.length > 0 && (await findUndone(worktree, theirs, last, now, touched));
    if (!path || undone === last.id) return;
    const kept = await keepOnBranch(worktree, `${name}.undone`, await commitOf(worktree, last));
    undone = last.id;
    tell(
      `The agent has undone changes that weren't committed, for example in ${path}. They are on the branch ${kept}.`,
    );
  }

  /**
   * Returns whether what is checked out in the copy doesn't continue the branch that the engineer
   * reviews, for example during a rebase.
   */
  async function isCopyElsewhere(look: Look): Promise<boolean> {
    if (branch === '' || look.branch === original.branch) return false;
    return (await copy.run(IS_ELSEWHERE, { args: [`refs/heads/${original.branch}`] })) !== '';
  }

  /**
   * Keeps what is checked out in the copy on a branch, and goes back to the one that the engineer
   * reviews. Returns false if git refuses the work.
   */
  async function leaveElsewhere(): Promise<boolean> {
    await handOutBranches(last.head);
    const fetched = await fetchState((await readCopy()).state);
    if (fetched === undefined) return false;
    const kept = await keepApart(fetched);
    await returnToBranch(copy, original.branch, last.head);
    tell(
      `The agent ended on another branch or in the middle of a rebase, which has been undone. Its files at that point are on the branch ${kept}.`,
    );
    return true;
  }

  async function finish(): Promise<boolean> {
    await removeLocks(copy);
    const look = await lookAtCopy((found) => Promise.resolve(found));
    if (look.head === undefined) {
      // What is there belongs to no branch yet.
      await mend();
    } else if ((await isCopyElsewhere(look)) && !(await leaveElsewhere())) {
      return false;
    }
    const isDone = await handOut(true);
    // The worktree's own submodules have been handed out already. Others stay empty there.
    const own = [...linked].filter((path) => !existsSync(join(worktree.root, path, '.git')));
    if (look.nested.length === 0 && own.length === 0) return isDone;
    return (await handOutNested(copy, { lender: lender(), name, tell }, own)) && isDone;
  }

  /** Does what it can if a command has removed a submodule's folder, or put something else there. */
  const evenIfGone = (move: () => Promise<unknown>) => async (): Promise<boolean> => {
    try {
      return (await move()) !== false;
    } catch (error) {
      const isThere = await copy.run('true').then(
        () => true,
        () => false,
      );
      if (isThere) throw error;
      return await handOutBranches();
    }
  };

  return {
    read: async () => (await readCopy()).state,
    takeIn: evenIfGone(takeIn),
    handOut: evenIfGone(() => handOut()),
    handOutCommits: evenIfGone(async () => {
      const head = (await copy.run('git rev-parse -q --verify HEAD || true')).trim();
      if (head !== (lastHead ?? '')) await handOut();
    }),
    finish: evenIfGone(finish),
  };
}

const linksIn = (changes: readonly FileChange[]): string[] =>
  changes
    .filter(({ entry }) => entry.startsWith('160000 '))
    .map(({ path }) => Buffer.from(plainPath(path), 'latin1').toString());

export const keepState = (worktree: Checkout, name: string, { id }: State): Promise<string> =>
  worktree.run(SET_REF, { args: [lastRef(name), id] });

/** The log keeps git from deleting what the copy may still borrow. */
const SET_REF = 'git update-ref --create-reflog -m kelvo "$1" "$2"';

/** Prints whether the worktree stays locked, and then the branch that is checked out. */
const WAIT_FOR_LOCK = `
lock=$dir/index.lock
tries=20
while [ -e "$lock" ] && [ "$tries" -gt 0 ]; do
  sleep 0.05
  tries=$((tries - 1))
done
if [ -e "$lock" ]; then echo locked; else echo; fi
git symbolic-ref -q --short HEAD || true
`;

const IS_ELSEWHERE = `
git rev-parse -q --verify "$1" > /dev/null || exit 0
git merge-base --is-ancestor "$1" HEAD 2> /dev/null || echo elsewhere
`;
