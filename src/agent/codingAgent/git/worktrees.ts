import { lstat, readdir, readFile, realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';

import { runSafeGit } from './safeGit.ts';

interface Checkout {
  readonly path: string;
  readonly commit: string;
  /** Undefined if no branch is checked out. */
  readonly branch: string | undefined;
}

const LIST_MS = 30_000;

/** Returns all checkouts of a repository. None if it is gone. */
export async function listCheckouts(repoPath: string): Promise<Checkout[]> {
  const list = ['worktree', 'list', '--porcelain'];
  const output = await runSafeGit(repoPath, list, { timeoutMs: LIST_MS }).catch(() => '');
  return Array.from(
    output.matchAll(/^worktree (.+)\nHEAD (\S+)\n(?:branch refs\/heads\/(.+))?/gm),
    ([, path = '', commit = '', branch]) => ({ path, commit, branch }),
  );
}

/** Returns the git folder of the repository to which a checkout, or a part of one, belongs. */
export async function repositoryOf(folder: string): Promise<string> {
  const ask = ['rev-parse', '--path-format=absolute', '--git-common-dir'];
  return await realpath((await runSafeGit(folder, ask)).replace(/\n$/, ''));
}

/** Returns the `.git` of each worktree of a repository, by the folder that keeps what belongs to the worktree. */
export async function worktreesOf(repository: string): Promise<Map<string, string>> {
  const records = join(repository, 'worktrees');
  const found = new Map<string, string>();
  for (const name of await readdir(records).catch(() => [])) {
    const place = join(records, name, 'gitdir');
    const isFile = (await lstat(place).catch(() => undefined))?.isFile();
    const text = isFile ? await readFile(place, 'utf8').catch(() => '') : '';
    if (text) found.set(join(records, name), resolve(records, name, text.trimEnd()));
  }
  return found;
}

/**
 * Returns the folder in which the repository keeps what belongs to one of its worktrees, or undefined if there
 * is none. Doesn't read the worktree itself, in which a command can have left anything.
 */
export async function findWorktree(
  repoPath: string,
  worktree: string,
): Promise<string | undefined> {
  const repository = await repositoryOf(repoPath).catch(() => undefined);
  if (repository === undefined) return undefined;
  const parent = await realpath(dirname(worktree)).catch(() => dirname(worktree));
  const pointer = join(parent, basename(worktree), '.git');
  return [...(await worktreesOf(repository))].find(([, entry]) => entry === pointer)?.[0];
}
