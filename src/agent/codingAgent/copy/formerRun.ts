/**
 * Until the end of 2026, a run worked in the engineer's worktree itself, which then belonged to a
 * repository of the run's. If the program was killed, and updated before its next start, the run's work
 * is still there.
 */
import { existsSync } from 'node:fs';
import { lstat, mkdir, readFile, rename, rm, rmdir, writeFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';

/** Where the run's repository was, within git's own folder for the worktree. */
const FORMER = join('kelvo', 'git');

export interface FormerRun {
  readonly repository: string;
  /** Git's own folder for the worktree. */
  readonly gitDir: string;
}

export async function findFormerRun(worktree: string): Promise<FormerRun | undefined> {
  const pointer = join(worktree, '.git');
  if (!(await lstat(pointer).catch(() => undefined))?.isFile()) return undefined;
  const [, repository = ''] = /^gitdir: (.+)\n$/.exec(await readFile(pointer, 'utf8')) ?? [];
  if (!repository.endsWith(`/${FORMER}`) || !existsSync(repository)) return undefined;
  return { repository, gitDir: resolve(repository, '..', '..') };
}

/**
 * Makes the run's copy of what commands have written, and leaves the worktree without files. Git can
 * then write them again.
 */
export async function moveFormerRun(
  worktree: string,
  { repository, gitDir }: FormerRun,
  copy: string,
): Promise<void> {
  await rmdir(copy);
  await rename(worktree, copy);
  await rm(join(copy, '.git'));
  await rename(repository, join(copy, '.git'));
  await mkdir(worktree);
  await writeFile(join(worktree, '.git'), `gitdir: ${gitDir}\n`);
  await rm(dirname(repository), { recursive: true, force: true });
  await rm(join(gitDir, 'index.lock'), { force: true });
}
