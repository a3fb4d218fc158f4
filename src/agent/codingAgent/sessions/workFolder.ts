/** The folders in which sessions work: worktrees of the engineer's repositories, and new projects. */
import { existsSync } from 'node:fs';
import { mkdir, rm, rmdir, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve, sep } from 'node:path';

import { AS_KELVO } from '../git/authorship.ts';
import { gitFolder } from '../git/gitFolders.ts';
import { checkFilters, fillCheckout } from '../git/newCheckout.ts';
import { branchCommit, deleteBranch, keepOnBranch, kelvoBranches } from '../git/refs.ts';
import { runSafeGit } from '../git/safeGit.ts';
import { findWorktree, worktreesOf } from '../git/worktrees.ts';
import type { CodingDraft, CodingSessionRecord } from '../record/codingSession.ts';
import { deleteFolders } from '../sandbox/deleteFolders.ts';
import { addSubmodules } from './addSubmodules.ts';

type WorkFolder = Pick<CodingSessionRecord, 'worktreeName' | 'worktreePath' | 'branch'>;

type Place = Pick<CodingDraft, 'target' | 'targetName' | 'repoPath'>;

const GIT_MS = 30_000;

const git = (folder: string, ...args: string[]) => runSafeGit(folder, args, { timeoutMs: GIT_MS });

const scratchFolder = (workspace: string) => join(workspace, 'scratch');
const worktreeFolder = (workspace: string) => join(workspace, 'worktrees');

function folderOf(workspace: string, { target, targetName }: Place, name: string): string {
  return target === 'scratch'
    ? join(scratchFolder(workspace), name)
    : join(worktreeFolder(workspace), targetName, name);
}

/**
 * Returns the name, or the first one after it that no folder, no branch and no session has. A session
 * whose folder was moved keeps its name, because deleting it also deletes what is there now.
 */
export async function uniqueName(
  workspace: string,
  sessions: readonly WorkFolder[],
  place: Place,
  base: string,
): Promise<string> {
  const { repoPath } = place;
  // If the folder isn't a repository, the start fails with git's own message.
  const names = repoPath === null ? [] : await kelvoBranches(repoPath);
  const branches = new Set(names.map((branch) => branch.split('/', 1)[0]));
  const folders = new Set(sessions.map(({ worktreePath }) => worktreePath));
  const isFree = (name: string) => {
    const folder = folderOf(workspace, place, name);
    // A session that was handed off and then deleted has left both.
    return !branches.has(name) && !folders.has(folder) && !existsSync(folder);
  };
  if (isFree(base)) return base;
  for (let number = 2; number < 100; number += 1) {
    if (isFree(`${base}-${number}`)) return `${base}-${number}`;
  }
  return `${base}-${Date.now()}`;
}

interface NewWorkFolder extends WorkFolder, Pick<CodingSessionRecord, 'submodules'> {
  /** What the engineer has to know about it. */
  readonly notes: readonly string[];
}

/** Creates the folder that the draft names, or the next free one. Leaves nothing behind if it fails. */
export async function createWorkFolder(
  workspace: string,
  sessions: readonly WorkFolder[],
  draft: CodingDraft,
  title: string,
): Promise<NewWorkFolder> {
  const { repoPath } = draft;
  if (repoPath !== null && !existsSync(repoPath)) throw new Error(missingFolder(repoPath));
  if (repoPath !== null) await checkFilters(repoPath);
  const worktreeName = await makeFolder(workspace, sessions, draft);
  const worktreePath = folderOf(workspace, draft, worktreeName);
  if (repoPath === null) {
    await makeProject(worktreePath, title);
    return { worktreeName, worktreePath, branch: 'main', notes: [] };
  }
  const branch = `kelvo/${worktreeName}`;
  // The engineer may have switched branches since they read the plan.
  const base = (await branchCommit(repoPath, `${draft.baseBranch}`)) ?? 'HEAD';
  try {
    // Quiet, because the phone shows the first line of git's message, which would only say what git was
    // doing.
    const add = ['worktree', 'add', '-q', '-b', branch, worktreePath, base];
    await fillCheckout(repoPath, add, worktreePath);
  } catch (error) {
    await rm(worktreePath, { recursive: true, force: true });
    await git(repoPath, 'worktree', 'remove', '--force', worktreePath).catch(() => undefined);
    // A branch with commits of its own doesn't come from this start.
    await deleteBranch(repoPath, branch, base);
    const newest = await git(repoPath, 'rev-list', '-n', '1', '--all').catch(() => undefined);
    if (newest === '') throw new Error(`${basename(repoPath)} has no commit yet to start from.`);
    throw error;
  }
  const added = await addSubmodules(repoPath, worktreePath);
  return { worktreeName, worktreePath, branch, ...added };
}

/**
 * Creates the folder and returns its name. Sessions that start together under the same name each need a
 * separate folder.
 */
async function makeFolder(
  workspace: string,
  sessions: readonly WorkFolder[],
  draft: CodingDraft,
): Promise<string> {
  for (;;) {
    const name = await uniqueName(workspace, sessions, draft, draft.worktreeName);
    const folder = folderOf(workspace, draft, name);
    // The repository may be in a place that nobody else can read.
    await mkdir(dirname(folder), { recursive: true, mode: 0o700 });
    try {
      await mkdir(folder);
      return name;
    } catch (error) {
      if (!existsSync(folder)) throw error;
    }
  }
}

export const missingFolder = (repoPath: string) => `The repo folder ${repoPath} is missing.`;

/** Throws if no session could work in the folder. */
export async function checkRepository(repoPath: string): Promise<void> {
  if (!existsSync(repoPath)) throw new Error(missingFolder(repoPath));
  await git(repoPath, 'rev-parse', '--git-dir');
}

async function makeProject(folder: string, title: string): Promise<void> {
  try {
    await git(folder, 'init', '-q', '-b', 'main');
    await git(folder, ...AS_KELVO, 'commit', '--allow-empty', '-q', '-m', `Start: ${title}`);
    // For commits made by the agent's commands, or by the engineer. They would fail if git knows no
    // name.
    await git(folder, 'config', 'user.email').catch(async () => {
      await git(folder, 'config', 'user.name', 'Kelvo');
      await git(folder, 'config', 'user.email', 'kelvo@localhost');
    });
  } catch (error) {
    await rm(folder, { recursive: true, force: true });
    throw error;
  }
}

const isProjectFolder = (workspace: string, path: string) =>
  isBelow(path, scratchFolder(workspace));

/**
 * Rejects if a project exists outside the folder for projects, because everything in its folder would be
 * deleted, or if other worktrees have their commits there.
 */
export async function checkRemovable(
  workspace: string,
  { state, target, worktreePath }: CodingSessionRecord,
): Promise<void> {
  if (state === 'handed-off' || target === 'repo' || !existsSync(worktreePath)) return;
  if (!isProjectFolder(workspace, worktreePath)) {
    throw new Error(`Refusing to delete ${worktreePath}: it is outside Kelvo's scratch workspace.`);
  }
  const entries = [...(await worktreesOf(join(worktreePath, '.git'))).values()];
  const others = entries.filter((entry) => existsSync(entry)).map((entry) => dirname(entry));
  if (others.length > 0) {
    throw new Error(
      `Refusing to delete ${worktreePath}: it has the commits of ${others.join(' and ')}. Delete that first.`,
    );
  }
}

/**
 * Deletes the session's folder unless it has moved, and its branch from the repository. Rejects if a part of the
 * folder stays. Git itself would stop at much that a command can leave there.
 */
export async function removeWorkFolder(
  workspace: string,
  { target, repoPath, worktreePath, branch, detachedAt }: CodingSessionRecord,
): Promise<void> {
  if (target === 'scratch' || repoPath === null) {
    if (isProjectFolder(workspace, worktreePath)) await deleteFolders([worktreePath]);
    return;
  }
  if (detachedAt) {
    const inRepository = (args: readonly string[]) => git(repoPath, ...args);
    // Nobody has been asked whether commits may go that are on no branch.
    const find = ['rev-list', '-n', '1', detachedAt, '--not', '--branches', '--tags', '--remotes'];
    const isLost = (await inRepository(find).catch(() => '')) !== '';
    if (isLost) await keepOnBranch(inRepository, `${branch}.detached`, detachedAt);
  }
  // Undefined if git doesn't know the folder any more, or if the repository itself is gone.
  const own = await findWorktree(repoPath, worktreePath);
  if (own !== undefined || isBelow(worktreePath, worktreeFolder(workspace))) {
    await deleteFolders([worktreePath]);
  }
  if (own) {
    await deleteFolders([own]);
    const all = dirname(own);
    // As git does after the last one.
    await rmdir(all).catch(() => undefined);
    // A command that was killed has left it.
    await rm(join(all, '../refs/heads', `${branch}.lock`), { force: true });
  }
  await deleteBranch(repoPath, branch);
}

/** How long a run may be at work since the session's last change. */
const WORKING_MS = 5 * 60_000;

/**
 * Removes git's lock if the program was killed during a commit, or nobody could commit there again. Later ones are
 * the engineer's, for example while they write a commit's message.
 */
export async function unlock({ worktreePath, updatedAt }: CodingSessionRecord): Promise<void> {
  const own = await gitFolder(worktreePath).catch(() => undefined);
  if (own === undefined) return;
  const lock = join(own, 'index.lock');
  const lockedMs = (await stat(lock).catch(() => undefined))?.mtimeMs ?? Infinity;
  if (lockedMs <= Date.parse(updatedAt) + WORKING_MS) await rm(lock, { force: true });
}

const isBelow = (path: string, folder: string) => resolve(path).startsWith(`${folder}${sep}`);
