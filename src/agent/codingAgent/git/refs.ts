/** Branches and commits in the engineer's own checkouts. */
import { runSafeGit } from './safeGit.ts';

const GIT_MS = 30_000;

/** Returns the current commit, or undefined if there is none. */
export const headCommit = (folder: string): Promise<string | undefined> =>
  ask(folder, 'rev-parse', '--verify', '-q', 'HEAD');

/** Returns the current branch, "HEAD" if there is none, or undefined if nothing is committed yet. */
export const currentBranch = (folder: string): Promise<string | undefined> =>
  ask(folder, 'rev-parse', '--abbrev-ref', 'HEAD');

/** Returns the branch's commit, or undefined if there is no such branch. */
export const branchCommit = (folder: string, branch: string): Promise<string | undefined> =>
  ask(folder, 'rev-parse', '--verify', '-q', `refs/heads/${branch}`);

/**
 * Returns what follows "kelvo/" in the names of branches. None if the folder isn't a repository. Includes deleted
 * branches that were pushed: a new one with the same name would track what was pushed.
 */
export async function kelvoBranches(folder: string): Promise<string[]> {
  const list = ['for-each-ref', '--format=%(refname:lstrip=3)', 'refs/heads/kelvo'];
  const find = ['config', '--name-only', '--get-regexp', '^branch[.]kelvo/.*[.]merge$'];
  const tracking = (await ask(folder, ...find))?.replace(/^branch\.kelvo\/|\.merge$/gm, '');
  return [await ask(folder, ...list), tracking].flatMap((names) => names?.split('\n') ?? []);
}

/** Returns whether somebody has renamed the first branch to the second. */
export async function isRenamed(folder: string, from: string, to: string): Promise<boolean> {
  if (await branchCommit(folder, from)) return false;
  const entries = await ask(folder, 'log', '-g', '--format=%gs', `refs/heads/${to}`, '--');
  return entries?.includes(`Branch: renamed refs/heads/${from} to `) ?? false;
}

/**
 * Deletes a branch that isn't checked out and, if `commit` is given, leads there. `git branch -d` would also replace
 * the file with git's settings, and whatever command is running in another session could then write them.
 */
export async function deleteBranch(folder: string, branch: string, commit = ''): Promise<void> {
  const ref = `refs/heads/${branch}`;
  const checkout = await ask(folder, 'for-each-ref', '--format=%(worktreepath)', ref);
  if (checkout === undefined) await ask(folder, 'update-ref', '--no-deref', '-d', ref, commit);
}

/**
 * Keeps a commit on a branch with this name, or with a number after it if the branch has other commits or is
 * checked out.
 */
export async function keepOnBranch(
  git: (args: readonly string[]) => Promise<string>,
  name: string,
  commit: string,
): Promise<void> {
  const succeeds = (...args: string[]) =>
    git(args).then(
      () => true,
      () => false,
    );
  for (let number = 1; number < 100; number += 1) {
    const branch = number === 1 ? name : `${name}.${number}`;
    const ref = `refs/heads/${branch}`;
    const isFree =
      !(await succeeds('rev-parse', '-q', '--verify', ref)) ||
      (await succeeds('merge-base', '--is-ancestor', ref, commit));
    if (isFree && (await succeeds('branch', '-q', '-f', '--no-track', branch, commit))) return;
  }
  throw new Error(`There are too many branches like ${name}.`);
}

const ask = (folder: string, ...args: string[]): Promise<string | undefined> =>
  runSafeGit(folder, args, { timeoutMs: GIT_MS }).then(
    (output) => output.trim() || undefined,
    () => undefined,
  );
