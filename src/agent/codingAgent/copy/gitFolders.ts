import { existsSync } from 'node:fs';
import { readFile, realpath, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';

import { runSafeGit } from '../git/safeGit.ts';

/**
 * Inside git's own folder for the worktree: it is removed with the worktree, and settings for that
 * place apply.
 */
export const RUN_REPOSITORY = join('kelvo', 'git');

/** Git's folder for the worktree in the engineer's repository. */
export const worktreeGitDir = (runRepository: string) => resolve(runRepository, '..', '..');

export const isRunRepository = (gitDir: string) => gitDir.endsWith(`/${RUN_REPOSITORY}`);

/** Returns the same folder for the run's repository and for the engineer's. */
export const engineersGitDir = (gitDir: string) =>
  isRunRepository(gitDir) ? worktreeGitDir(gitDir) : gitDir;

export const commonFolder = async (gitDir: string) =>
  resolve(gitDir, (await readFile(join(gitDir, 'commondir'), 'utf8')).trim());

/** No system opens a longer path. Commands can write files of any size. */
export const MAX_POINTER_BYTES = 5_000;

/** Returns undefined if the folder isn't a repository. */
export async function readGitDir(root: string): Promise<string | undefined> {
  const path = join(root, '.git');
  if (existsSync(join(path, 'HEAD'))) return path;
  const found = await stat(path).catch(() => undefined);
  if (!found?.isFile() || found.size > MAX_POINTER_BYTES) return undefined;
  const pointer = await readFile(path, 'utf8').catch(() => '');
  const gitDir = /^gitdir: (.+)\n$/s.exec(pointer)?.[1];
  return gitDir && resolve(root, gitDir);
}

export interface Checkout {
  /** Git's folder for this checkout. */
  readonly gitDir: string;
  /** Where its repository keeps its objects. The same folder if it isn't a worktree. */
  readonly common: string;
}

/** Returns undefined if the folder isn't a repository. */
export async function findCheckout(root: string): Promise<Checkout | undefined> {
  try {
    const args = ['rev-parse', '--path-format=absolute', '--git-dir'];
    const gitDir = await realpath((await runSafeGit(root, args)).replace(/\n$/, ''));
    const isWorktree = existsSync(join(gitDir, 'commondir'));
    return { gitDir, common: isWorktree ? await realpath(await commonFolder(gitDir)) : gitDir };
  } catch {
    return undefined;
  }
}
