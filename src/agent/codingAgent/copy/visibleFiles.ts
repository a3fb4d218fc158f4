/** Which files the engineer can see in git, so that nothing in them is hidden. */
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { lstat, readFile, readlink, realpath } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';

import { isWithin } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { runSafeGit } from '../git/safeGit.ts';
import { filesBelow, isObeyed } from './findPlantable.ts';
import { engineersGitDir } from './gitFolders.ts';
import { findSubmodules, submoduleGitDir } from './submodules.ts';

const GIT_MS = 60_000;
/** For more than a million files. */
const MAX_LIST_BYTES = 128 * 1024 * 1024;

/**
 * Returns a function that says whether the engineer sees a file's changes in the worktree, or in the
 * history of a repository that was cloned there. The latter doesn't count for hooks, which git runs in the
 * worktree itself.
 */
export async function findVisible(
  root: string,
  gitDir: string,
): Promise<(path: string, isHook: boolean) => Promise<boolean>> {
  const lines = await listFiles(root, gitDir);
  const shown = new Set(shownIn(lines));
  for (const submodule of await findSubmodules(engineersGitDir(gitDir))) {
    const { root: folder, gitDir: own } = submodule;
    if (!folder || (await submoduleGitDir(root, folder)) !== own) continue;
    const files = shownIn(await listFiles(folder, own));
    files.forEach((file) => shown.add(join(relative(root, folder), file)));
  }

  const commits = new Map<string, Commit>();
  // For all together, because a command can create thousands of clones in which git hangs.
  const signal = AbortSignal.timeout(GIT_MS);
  /** Returns the commit of the clone to which a file belongs. */
  async function commitAround(path: string): Promise<Commit> {
    let clone = dirname(path);
    while (clone !== '.' && !existsSync(join(root, clone, '.git'))) clone = dirname(clone);
    let commit = commits.get(clone);
    if (!commit) {
      commit = mayBeClone(clone, lines) ? await readCommit(root, clone, signal) : new Map();
      commits.set(clone, commit);
    }
    return commit;
  }

  return async (path, isHook) => {
    if (shown.has(path)) return await isVisible(root, path, (file) => shown.has(file));
    if (isHook) return false;
    const commit = await commitAround(path);
    return await isVisible(root, path, (file) => isAsCommitted(root, file, commit));
  };
}

async function listFiles(root: string, gitDir: string): Promise<string[]> {
  const own = ['--git-dir', gitDir, '--work-tree', root];
  const list = ['ls-files', '-v', '-c', '-o', '--exclude-standard', '-z'];
  const options = { timeoutMs: GIT_MS, maxOutputBytes: MAX_LIST_BYTES };
  const listing = await runSafeGit(root, [...own, ...list], options).catch(() => '');
  return listing.split('\0').filter(Boolean);
}

/** A lower-case letter or an S means that the index tells git not to check the file for changes. */
const shownIn = (lines: readonly string[]) =>
  lines.filter((line) => /^[A-RT-Z?] /.test(line)).map((line) => line.slice(2));

/** A link's target has to be visible too. */
async function isVisible(
  root: string,
  path: string,
  isShown: (path: string) => boolean | Promise<boolean>,
  checked = new Set<string>(),
): Promise<boolean> {
  if (checked.has(path)) return true;
  checked.add(path);
  if (!(await isShown(path))) return false;
  if (!(await lstat(join(root, path))).isSymbolicLink()) return true;
  const target = await realpath(join(root, path)).catch(() => undefined);
  if (!target || !isWithin(root, target)) return false;
  for (const file of await filesBelow(root, relative(root, target))) {
    if (!(await isVisible(root, file, isShown, checked))) return false;
  }
  return true;
}

/** The files of a commit by their paths in the worktree, each with its mode and its content's hash. */
type Commit = ReadonlyMap<string, string>;

/**
 * A command can also turn a folder with the engineer's own files into a repository, or one in which
 * programs look for settings that apply to the whole worktree.
 */
function mayBeClone(folder: string, listedByGit: readonly string[]): boolean {
  const hasFiles = listedByGit.some(
    (line) => line.startsWith(`${folder}/`, 2) && !line.endsWith('/'),
  );
  return folder !== '.' && !hasFiles && !folder.split('/').some(isObeyed);
}

async function readCommit(root: string, folder: string, signal: AbortSignal): Promise<Commit> {
  const list = ['ls-tree', '-r', '-z', '--full-tree', 'HEAD'];
  // Git would fetch missing parts from wherever the repository's settings say.
  const options = { env: { GIT_ALLOW_PROTOCOL: 'none' }, signal };
  const listing = await runSafeGit(join(root, folder), list, options).catch(() => '');
  const entries = listing.matchAll(/(?<!\d)(\d+) \w+ (\w+)\t([^\0]+)\0/g);
  return new Map(
    Array.from(entries, ([, mode, hash, path = '']) => [join(folder, path), `${mode} ${hash}`]),
  );
}

/** Settings are small, but a command can commit files of any size. */
const MAX_BYTES = 16 * 1024 * 1024;

/** Compares the files as they are, because git's filters are programs. */
async function isAsCommitted(root: string, path: string, commit: Commit): Promise<boolean> {
  const [mode, hash = ''] = commit.get(path)?.split(' ') ?? [];
  const file = join(root, path);
  const found = await lstat(file);
  if (mode === undefined || found.size > MAX_BYTES) return false;
  const isLink = found.isSymbolicLink();
  const content = await (isLink ? readlink(file, 'buffer') : readFile(file));
  const actual = createHash(hash.length > 40 ? 'sha256' : 'sha1')
    .update(`blob ${content.length}\0`)
    .update(content)
    .digest('hex');
  const expectedMode = isLink ? '120000' : found.mode & 0o100 ? '100755' : '100644';
  return mode === expectedMode && hash === actual;
}
