import { lstat, readFile, realpath, rm, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';

import { runProgram } from '../../../shared/runProgram.ts';
import { escapePattern } from '../../../shared/text.ts';
import { submodulesOf } from './addAll.ts';
import type { GitFolders } from './runRepository.ts';

/**
 * `git status` looks into each submodule, and starts the programs that its settings name. A command can
 * put another repository in a submodule's place. No diff shows the settings of that repository, and
 * they would apply outside the sandbox as soon as an editor opens the worktree. Returns a function that
 * removes the `.git` of such repositories, and returns their paths in the worktree. All other files
 * stay.
 */
export function guardSubmodules(
  root: string,
  { gitCommonDir, borrowed }: GitFolders,
): () => Promise<string[]> {
  if (gitCommonDir === undefined) return () => Promise.resolve([]);
  // Where git keeps the submodules that the engineer has fetched. Commands can't write there.
  const engineersGitDir = escapePattern(borrowed ?? gitCommonDir);
  const fetched = new RegExp(`^${engineersGitDir}/(worktrees/[^/]+/)?modules/`);
  /** When the index had last changed. NaN at first, so that the index is always read once. */
  let changedAt: number | undefined = Number.NaN;
  let submodules: readonly string[] = [];

  async function isPlanted(path: string): Promise<boolean> {
    const folder = join(root, path, '..');
    // Git doesn't follow links to a submodule, and their targets aren't part of the worktree.
    if ((await realpath(folder).catch(() => undefined)) !== folder) return false;
    const found = await lstat(join(root, path)).catch(() => undefined);
    if (!found) return false;
    if (!found.isFile() || found.size > MAX_POINTER_BYTES) return true;
    const [, gitDir = ''] =
      /^gitdir: (.+?)\n*$/s.exec(await readFile(join(root, path), 'utf8')) ?? [];
    return !fetched.test(await realpath(resolve(folder, gitDir)).catch(() => ''));
  }

  return async () => {
    const index = await stat(join(gitCommonDir, 'index')).catch(() => undefined);
    if (index?.ctimeMs !== changedAt) submodules = await submodulesOf(root).catch(() => []);
    changedAt = index?.ctimeMs;
    const paths = [...new Set(submodules)].map((path) => join(path, '.git'));
    const planted: string[] = [];
    for (const path of paths) if (await isPlanted(path)) planted.push(path);
    for (const path of planted) {
      // A command may have removed permissions.
      await runProgram('chmod', ['-R', 'u+rwX', join(root, path, '..')], { timeoutMs: CHMOD_MS });
      await rm(join(root, path), { recursive: true, force: true });
    }
    return planted;
  };
}

const CHMOD_MS = 60_000;
const MAX_POINTER_BYTES = 10_000;
