import { lstat, readFile, realpath, rm, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';

import { runProgram } from '../../../shared/runProgram.ts';
import { escapePattern } from '../../../shared/text.ts';
import { submodulesOf } from './addAll.ts';
import type { GitFolders } from './lentRepository.ts';

/**
 * `git status` looks into each submodule, and starts the programs that the settings there name. A command
 * can put a repository of its own in a submodule's place: no diff shows its settings, and they would hold
 * outside the sandbox, as soon as an editor opens the worktree. The result takes away the `.git` of such
 * repositories, and names it by its path in the worktree. All other files stay.
 */
export function guardSubmodules(
  root: string,
  { gitCommonDir, borrowed }: GitFolders,
): () => Promise<string[]> {
  if (gitCommonDir === undefined) return () => Promise.resolve([]);
  // Where git keeps those that the engineer has fetched. No command can write there.
  const engineers = escapePattern(borrowed ?? gitCommonDir);
  const fetched = new RegExp(`^${engineers}/(worktrees/[^/]+/)?modules/`);
  /** When the index was last read; never so far. */
  let changedAt: number | undefined = Number.NaN;
  let submodules: readonly string[] = [];

  async function isPlanted(path: string): Promise<boolean> {
    const folder = join(root, path, '..');
    // Git doesn't follow links to a submodule. What lies behind them isn't the worktree's.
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
      // A command may have closed folders.
      await runProgram('chmod', ['-R', 'u+rwX', join(root, path, '..')], { timeoutMs: CHMOD_MS });
      await rm(join(root, path), { recursive: true, force: true });
    }
    return planted;
  };
}

const CHMOD_MS = 60_000;
const MAX_POINTER_BYTES = 10_000;
