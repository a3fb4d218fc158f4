/** The folders in which sessions work: worktrees of the engineer's repositories, and new projects. */
import { existsSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { basename, dirname, join, resolve, sep } from 'node:path';

import { forgetRuns, sideBranches } from '../copy/branches.ts';
import { rescueSubmodules } from '../copy/submoduleCommits.ts';
import { AS_KELVO } from '../git/authorship.ts';
import { WITHOUT_LFS_FILES, writeLfsFiles } from '../git/lfs.ts';
import { branchCommit, kelvoBranches } from '../git/refs.ts';
import { nodeExec } from '../git/safeGit.ts';
import type { CodingDraft, CodingSessionRecord } from '../record/codingSession.ts';
import { addSubmodules } from './addSubmodules.ts';

type WorkFolder = Pick<CodingSessionRecord, 'worktreeName' | 'worktreePath' | 'branch'>;

type Place = Pick<CodingDraft, 'target' | 'targetName' | 'repoPath'>;

const git = async (folder: string, ...args: string[]) =>
  (await nodeExec('git', ['-C', folder, ...args])).stdout;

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

interface NewWorkFolder extends WorkFolder {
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
    await git(repoPath, ...WITHOUT_LFS_FILES, ...add);
    await writeLfsFiles(worktreePath);
  } catch (error) {
    await removeWorktree(workspace, repoPath, worktreePath);
    // Not forced, because a branch with commits of its own doesn't come from this start.
    await git(repoPath, 'branch', '-d', branch).catch(() => undefined);
    const newest = await git(repoPath, 'rev-list', '-n', '1', '--all').catch(() => undefined);
    if (newest === '') throw new Error(`${basename(repoPath)} has no commit yet to start from.`);
    throw error;
  }
  const notes = await addSubmodules(repoPath, worktreePath);
  return { worktreeName, worktreePath, branch, notes };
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
 * Throws if a project exists outside the folder for projects, because everything in its folder would be
 * deleted.
 */
export function checkRemovable(workspace: string, session: CodingSessionRecord): void {
  const { state, target, worktreePath } = session;
  if (state === 'handed-off' || target === 'repo') return;
  if (isProjectFolder(workspace, worktreePath) || !existsSync(worktreePath)) return;
  throw new Error(`Refusing to delete ${worktreePath}: it is outside Kelvo's scratch workspace.`);
}

/** Deletes the session's folder unless it has moved, and its branches from the repository. */
export async function removeWorkFolder(
  workspace: string,
  session: CodingSessionRecord,
): Promise<void> {
  const { target, repoPath, worktreePath, branch } = session;
  if (repoPath !== null) await rescueSubmodules(worktreePath);
  if (target === 'scratch' && isProjectFolder(workspace, worktreePath)) {
    await rm(worktreePath, { recursive: true, force: true });
  }
  // Where earlier versions have moved what commands had hidden in the worktree.
  if (isBelow(worktreePath, workspace)) {
    await rm(`${worktreePath}.moved`, { recursive: true, force: true });
  }
  if (repoPath === null) return;
  await removeWorktree(workspace, repoPath, worktreePath);
  const branches = [branch, ...(await sideBranches(repoPath, session.worktreeName))];
  // Git deletes the others even if one is gone or checked out.
  await git(repoPath, 'branch', '-D', ...branches).catch(() => undefined);
  await forgetRuns(repoPath, session.worktreeName);
}

async function removeWorktree(workspace: string, repoPath: string, folder: string) {
  // The second one is for a worktree that is locked.
  const remove = () => git(repoPath, 'worktree', 'remove', '--force', '--force', folder);
  await remove().catch(async () => {
    // Git doesn't know the folder any more, or the repository itself is gone.
    if (!isBelow(folder, worktreeFolder(workspace))) return;
    await rm(folder, { recursive: true, force: true });
    // `git worktree prune` would also forget the engineer's own on a disk that isn't connected.
    await remove().catch(() => undefined);
  });
}

const isBelow = (path: string, folder: string) => resolve(path).startsWith(`${folder}${sep}`);
