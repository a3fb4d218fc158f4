/**
 * The submodules of a worktree. Each has a repository of its own, where git would create it too, which
 * borrows the commits of the engineer's copy. Commands commit there, but can't change its settings.
 */
import { existsSync } from 'node:fs';
import { lstat, readdir, readFile, realpath, writeFile } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve } from 'node:path';

import { runSafeGit } from '../git/safeGit.ts';
import { borrowFrom } from './borrower.ts';
import { gitOf } from './fetchCommits.ts';
import { commonFolder, engineersGitDir, readGitDir } from './gitFolders.ts';

export interface Submodule {
  /** Its files. A command may have removed or replaced this folder. Undefined if it has none. */
  readonly root: string | undefined;
  readonly gitDir: string;
  /** The engineer's own copy, which gets its commits. May be missing. */
  readonly original: string;
}

/** Where git keeps the repositories of submodules. */
export const modulesOf = (gitDir: string) => join(gitDir, 'modules');

export const sessionBranch = (worktree: string) => `refs/heads/kelvo/${basename(worktree)}`;

/**
 * Contains the path of the `.git` file that leads to the repository. With git's own setting,
 * `core.worktree`, `git submodule update` would fail: it sets that again, which no command may do.
 */
export const checkoutFile = (gitDir: string) => join(gitDir, 'gitdir');

/** Returns whether the path contains no links, which could lead anywhere. */
export const isInPlace = async (path: string) =>
  (await realpath(path).catch(() => undefined)) === path;

/** Returns those commits that the repository doesn't have. */
export async function missingCommits(
  root: string,
  gitDir: string,
  commits: readonly string[],
): Promise<string[]> {
  const check = gitOf(root, gitDir, { input: commits.join('\n') })('cat-file', '--batch-check');
  return Array.from((await check).matchAll(/^(\S+) missing$/gm), ([, commit = '']) => commit);
}

/**
 * Returns the repository of a submodule. Undefined if a command could have changed its settings, since it
 * may have put another repository in its place.
 */
export async function submoduleGitDir(worktree: string, root: string): Promise<string | undefined> {
  const pointer = await lstat(join(root, '.git')).catch(() => undefined);
  if (!pointer?.isFile() || !(await isInPlace(root))) return undefined;
  const [own = '', gitDir = ''] = await Promise.all([readGitDir(worktree), readGitDir(root)]);
  const isGuarded = gitDir.startsWith(`${modulesOf(engineersGitDir(own))}/`);
  return isGuarded && existsSync(join(gitDir, 'config')) ? gitDir : undefined;
}

/** Returns whether everything in the submodule is committed there. */
export async function isCommitted(worktree: string, path: string): Promise<boolean> {
  const root = join(worktree, path);
  if ((await submoduleGitDir(worktree, root)) === undefined) return false;
  const status = ['status', '--porcelain', '--ignore-submodules=dirty'];
  return (await runSafeGit(root, status)) === '';
}

/**
 * `gitDir` is the engineer's git folder for the worktree. Returns none for a new project, where commands
 * can't write to them.
 */
export async function findSubmodules(gitDir: string): Promise<Submodule[]> {
  if (!existsSync(join(gitDir, 'commondir'))) return [];
  async function look(folder: string): Promise<Submodule[]> {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    // Commands can't remove this file.
    if (entries.some((entry) => entry.isFile() && entry.name === 'config')) {
      return [await readSubmodule(gitDir, folder)];
    }
    const folders = entries.filter((entry) => entry.isDirectory());
    return (await Promise.all(folders.map(({ name }) => look(join(folder, name))))).flat();
  }
  return await look(modulesOf(gitDir));
}

async function readSubmodule(ofWorktree: string, gitDir: string): Promise<Submodule> {
  const alternates = join(gitDir, 'objects', 'info', 'alternates');
  const [root, lenders] = await Promise.all([
    readRoot(gitDir).catch(() => undefined),
    readFile(alternates, 'utf8').catch(() => ''),
  ]);
  const [lender] = lenders.split('\n', 1);
  if (lender) return { root, gitDir, original: dirname(lender) };
  return { root, gitDir, original: await standardPlace(ofWorktree, gitDir) };
}

async function readRoot(gitDir: string): Promise<string | undefined> {
  const file = join(gitDir, 'config');
  // Git has written its own setting, at the engineer's command.
  if (/^[ \t]*worktree\b/im.test(await readFile(file, 'utf8'))) {
    const config = ['config', '--file', file];
    const root = await runSafeGit('/', [...config, 'core.worktree']);
    await writeFile(checkoutFile(gitDir), join(resolve(gitDir, root.replace(/\n$/, '')), '.git'));
    await runSafeGit('/', [...config, '--unset-all', 'core.worktree']);
  }
  const pointer = await readFile(checkoutFile(gitDir), 'utf8').catch(() => undefined);
  return pointer && dirname(pointer);
}

/** Returns where the engineer's own checkout would have the submodule's repository. */
export const standardPlace = async (ofWorktree: string, gitDir: string) =>
  join(modulesOf(await commonFolder(ofWorktree)), relative(modulesOf(ofWorktree), gitDir));

/**
 * Has to be called before anything else that uses them. If the engineer has moved their repository, `git
 * worktree repair` leaves out the submodules, and then git fails in the whole worktree.
 */
export async function repairSubmodules(gitDir: string): Promise<void> {
  for (const { root, gitDir: own, original } of await findSubmodules(gitDir)) {
    const copy = await standardPlace(gitDir, own);
    if (!existsSync(original) && existsSync(copy)) await borrowFrom(copy, own);
    const pointer = join(root ?? own, '.git');
    const isFile = (await isInPlace(pointer)) && (await lstat(pointer)).isFile();
    if (root && isFile && !existsSync((await readGitDir(root)) ?? '')) await pointTo(own, root);
  }
}

export const pointTo = (gitDir: string, root: string): Promise<void> =>
  writeFile(join(root, '.git'), `gitdir: ${relative(root, gitDir)}\n`);
