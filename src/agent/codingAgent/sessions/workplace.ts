/** The folders in which sessions work: worktrees of the engineer's repositories, and new projects. */
import { existsSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { basename, dirname, join, resolve, sep } from 'node:path';

import { AS_KELVO } from '../authorship.ts';
import type { CodingDraft, CodingSessionRecord } from '../codingSession.ts';
import { nodeExec } from '../safeGit.ts';

export type Workplace = Pick<CodingSessionRecord, 'worktreeName' | 'worktreePath' | 'branch'>;

type Place = Pick<CodingDraft, 'target' | 'targetName' | 'repoPath'>;

const BRANCHES = 'refs/heads/kelvo';

const git = async (folder: string, ...args: string[]) =>
  (await nodeExec('git', ['-C', folder, ...args])).stdout;

const scratchFolder = (workspace: string) => join(workspace, 'scratch');
const worktreeFolder = (workspace: string) => join(workspace, 'worktrees');

function folderOf(workspace: string, { target, targetName }: Place, name: string): string {
  return target === 'scratch'
    ? join(scratchFolder(workspace), name)
    : join(worktreeFolder(workspace), targetName, name);
}

/** The name, or the first one after it that no folder and no branch has. */
export async function freeName(workspace: string, place: Place, base: string): Promise<string> {
  const branches = await branchesOf(place.repoPath);
  const isFree = (name: string) =>
    !branches.has(name) && !existsSync(folderOf(workspace, place, name));
  if (isFree(base)) return base;
  for (let number = 2; number < 100; number += 1) {
    if (isFree(`${base}-${number}`)) return `${base}-${number}`;
  }
  return `${base}-${Date.now()}`;
}

/** What follows "kelvo/" in the repository's branches. */
async function branchesOf(repoPath: string | null): Promise<ReadonlySet<string>> {
  if (repoPath === null) return new Set();
  const list = ['for-each-ref', '--format=%(refname:lstrip=3)', BRANCHES];
  // A folder that is no repository is told at the start, in git's words.
  const names = await git(repoPath, ...list).catch(() => '');
  return new Set(names.split('\n').map((name) => name.split('/', 1)[0] ?? ''));
}

/** Makes the folder that the draft names, or the next free one. What fails leaves nothing behind. */
export async function makeWorkplace(
  workspace: string,
  draft: CodingDraft,
  title: string,
): Promise<Workplace> {
  const { repoPath } = draft;
  if (repoPath !== null && !existsSync(repoPath)) throw new Error(missingFolder(repoPath));
  const worktreeName = await makeFolder(workspace, draft);
  const worktreePath = folderOf(workspace, draft, worktreeName);
  if (repoPath === null) {
    await makeProject(worktreePath, title);
    return { worktreeName, worktreePath, branch: 'main' };
  }
  const branch = `kelvo/${worktreeName}`;
  try {
    // Quietly: of git's words the phone shows the first line, which would tell what it was doing.
    await git(repoPath, 'worktree', 'add', '-q', '-b', branch, worktreePath, 'HEAD');
  } catch (error) {
    await removeWorktree(workspace, repoPath, worktreePath);
    // Not by force: whatever has commits of its own isn't this one's.
    await git(repoPath, 'branch', '-d', branch).catch(() => undefined);
    const newest = await git(repoPath, 'rev-list', '-n', '1', '--all').catch(() => undefined);
    if (newest === '') throw new Error(`${basename(repoPath)} has no commit yet to start from.`);
    throw error;
  }
  return { worktreeName, worktreePath, branch };
}

/** Gives the name. Of sessions that start together under one, each has to get a folder of its own. */
async function makeFolder(workspace: string, draft: CodingDraft): Promise<string> {
  for (;;) {
    const name = await freeName(workspace, draft, draft.worktreeName);
    const folder = folderOf(workspace, draft, name);
    // The repository may lie where nobody else can read it.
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

async function makeProject(folder: string, title: string): Promise<void> {
  try {
    await git(folder, 'init', '-q', '-b', 'main');
    await git(folder, ...AS_KELVO, 'commit', '--allow-empty', '-q', '-m', `Start: ${title}`);
    // For commits in the agent's commands, and the engineer's own: where git knows no name, they would fail.
    await git(folder, 'config', 'user.email').catch(async () => {
      await git(folder, 'config', 'user.name', 'Kelvo');
      await git(folder, 'config', 'user.email', 'kelvo@localhost');
    });
  } catch (error) {
    await rm(folder, { recursive: true, force: true });
    throw error;
  }
}

/**
 * Agents make branches of their own, as people do. The session's, which the engineer reviews, gets what was
 * committed there, unless it has commits that would be lost. Never rejects.
 */
export async function bringBranchAlong({
  worktreePath,
  branch,
}: Pick<CodingSessionRecord, 'worktreePath' | 'branch'>): Promise<void> {
  try {
    const current = await git(worktreePath, 'rev-parse', '--abbrev-ref', 'HEAD');
    if (current.trim() === branch) return;
    await git(worktreePath, 'merge-base', '--is-ancestor', `refs/heads/${branch}`, 'HEAD');
    await git(worktreePath, 'branch', '-f', branch, 'HEAD');
  } catch {
    // It is gone, checked out elsewhere or ahead: the engineer's own doing, or the agent's.
  }
}

/** Refuses a project that isn't where projects are made: all of its folder would go. */
export function checkRemovable(workspace: string, session: CodingSessionRecord): void {
  const { target, worktreePath } = session;
  if (target === 'repo' || isBelow(worktreePath, scratchFolder(workspace))) return;
  throw new Error(`Refusing to delete ${worktreePath}: it is outside Kelvo's scratch workspace.`);
}

/** Deletes the session's folder, and its branch from the repository. */
export async function removeWorkplace(
  workspace: string,
  session: CodingSessionRecord,
): Promise<void> {
  checkRemovable(workspace, session);
  const { repoPath, worktreePath, branch } = session;
  if (session.target === 'scratch') await rm(worktreePath, { recursive: true, force: true });
  if (repoPath === null) return;
  await removeWorktree(workspace, repoPath, worktreePath);
  await git(repoPath, 'branch', '-D', branch).catch(() => undefined);
}

async function removeWorktree(workspace: string, repoPath: string, folder: string) {
  try {
    await git(repoPath, 'worktree', 'remove', '--force', folder);
  } catch {
    // Git doesn't know the folder any more, or the repository is gone itself.
    if (isBelow(folder, worktreeFolder(workspace))) {
      await rm(folder, { recursive: true, force: true });
    }
    await git(repoPath, 'worktree', 'prune').catch(() => undefined);
  }
}

const isBelow = (path: string, folder: string) => resolve(path).startsWith(`${folder}${sep}`);
