/** How commits that were made in submodules get into the engineer's own copies. */
import { existsSync } from 'node:fs';
import { mkdir, readdir, rename } from 'node:fs/promises';
import { basename, dirname, join, relative } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import {
  fetchSafely,
  gitOf,
  keepLargeFiles,
  olderStashes,
  readRefs,
  runBranchName,
} from './fetchCommits.ts';
import { readGitDir } from './gitFolders.ts';
import { removeGitLinks } from './gitLinks.ts';
import {
  findSubmodules,
  missingCommits,
  modulesOf,
  sessionBranch,
  standardPlace,
  submoduleGitDir,
  type Submodule,
} from './submodules.ts';
import { undoRebase } from './unfinishedWork.ts';

/**
 * Has to be called whenever a run gives the worktree back. Returns what the engineer has to know, if
 * there is anything.
 */
export async function settleSubmodules(worktree: string, gitDir: string): Promise<string[]> {
  const modules = modulesOf(gitDir);
  if (!existsSync(modules)) return [];
  // A command may have removed permissions.
  await runProgram('chmod', ['-R', 'u+rwX', modules], { timeoutMs: CHMOD_MS });
  const settled = (await findSubmodules(gitDir)).map(async (submodule) => {
    const { root, gitDir: folder } = submodule;
    await removeGitLinks(folder);
    const notes: string[] = [];
    if (root && (await submoduleGitDir(worktree, root)) === folder) {
      const note = await undoRebase(root, folder);
      if (note !== undefined) notes.push(`In ${relative(worktree, root)}: ${note}`);
    }
    await passOn(worktree, submodule).catch((error: unknown) =>
      console.warn('[coding-agent] a submodule keeps its commits:', errorText(error)),
    );
    return notes;
  });
  return (await Promise.all(settled)).flat();
}

const CHMOD_MS = 60_000;

/**
 * Has to be called before the worktree is deleted, because its submodules go with it. Keeps the whole
 * repository of any whose commits can't be passed on.
 */
export async function rescueSubmodules(worktree: string): Promise<void> {
  const gitDir = await readGitDir(worktree);
  if (gitDir === undefined) return;
  for (const submodule of await findSubmodules(gitDir)) {
    try {
      if (await passOn(worktree, submodule)) continue;
    } catch (error) {
      console.warn('[coding-agent] a submodule is kept as it is:', errorText(error));
    }
    const place = await standardPlace(gitDir, submodule.gitDir);
    const isTaken = existsSync(place);
    await mkdir(dirname(place), { recursive: true });
    await rename(
      submodule.gitDir,
      isTaken ? `${place}.${basename(worktree)}-${Date.now()}` : place,
    );
  }
}

/**
 * Passes the submodule's commits on to the engineer's own copy, on branches named after the session.
 * Returns false if there is no such copy.
 */
async function passOn(worktree: string, { gitDir, original }: Submodule): Promise<boolean> {
  if (!existsSync(original)) return false;
  await keepLargeFiles(gitDir, original);
  if (!(await hasObjects(gitDir))) return true;
  const session = sessionBranch(worktree);
  const [refs, head] = await Promise.all([
    readRefs(worktree, gitDir),
    gitOf(worktree, gitDir)('rev-parse', '-q', '--verify', 'HEAD').catch(() => ''),
  ]);
  const tips = new Map([[head.trim(), { from: 'HEAD', name: session }]]);
  for (const [from, commit] of refs) {
    const isOwn = /^refs\/(heads\/|stash$)/.test(from) && !tips.has(commit);
    if (isOwn) tips.set(commit, { from, name: runBranchName(session)(from) });
  }
  const older = refs.has('refs/stash') ? await olderStashes(worktree, gitDir) : [];
  for (const [stash, commit] of older) {
    tips.set(commit, { from: commit, name: runBranchName(session)(stash) });
  }
  for (const commit of await missingCommits(worktree, original, [...tips.keys()])) {
    const tip = tips.get(commit);
    if (tip === undefined) continue;
    const fetchTo = (name: string) =>
      fetchSafely(worktree, { from: gitDir, to: original, common: original }, [
        `${tip.from}:${name}`,
      ]);
    // Git refuses if the branch has other commits, or if the engineer has it checked out.
    await fetchTo(tip.name).catch(() => fetchTo(`${tip.name}.${commit.slice(0, 10)}`));
  }
  return true;
}

/** Returns whether the repository contains anything that it doesn't borrow. */
async function hasObjects(gitDir: string): Promise<boolean> {
  const objects = join(gitDir, 'objects');
  const folders = await readdir(objects);
  const packs = await readdir(join(objects, 'pack')).catch(() => []);
  return packs.length > 0 || folders.some((name) => /^[0-9a-f]{2}$/.test(name));
}
