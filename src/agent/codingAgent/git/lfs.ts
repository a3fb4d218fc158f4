import { existsSync } from 'node:fs';
import { lstat, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';

import { runSafeGit } from './safeGit.ts';

/** For repositories that are large or on a slow disk. */
const WRITE_MS = 15 * 60_000;

/** Git may also contain some of these files as a whole, instead of a pointer. */
const MAX_POINTER_BYTES = 1024;

/**
 * Added to the arguments of `git worktree add`, this leaves all files in Git LFS as pointers.
 * Otherwise, it would look elsewhere for each one that the engineer doesn't have, and leave a long report
 * in their repository.
 */
export const WITHOUT_LFS_FILES = ['-c', 'lfs.fetchExclude=*'];

/**
 * Writes those files of a new worktree that are in Git LFS and that the engineer has. The others stay
 * pointers.
 */
export async function writeLfsFiles(worktree: string): Promise<void> {
  const files = await runSafeGit(worktree, ['ls-files', '-z', ':(attr:filter=lfs)']);
  if (files === '') return;
  // Fails if Git LFS isn't installed.
  const places = await runSafeGit(worktree, ['lfs', 'env']).catch(() => '');
  const stores = [...places.matchAll(/^Local(?:MediaDir|ReferenceDirs)=(.+)$/gm)].flatMap(
    ([, paths = '']) => paths.split(', '),
  );
  const found: string[] = [];
  for (const file of files.split('\0').filter(Boolean)) {
    const path = join(worktree, file);
    // A link may lead to a device, which never ends.
    const there = await lstat(path).catch(() => undefined);
    const isPointer = there?.isFile() && there.size <= MAX_POINTER_BYTES;
    const text = isPointer ? await readFile(path, 'utf8') : '';
    const [, oid] = /^oid sha256:([0-9a-f]{64})$/m.exec(text) ?? [];
    if (!oid) continue;
    const stored = join(oid.slice(0, 2), oid.slice(2, 4), oid);
    if (!stores.some((store) => existsSync(join(store, stored)))) continue;
    found.push(file);
    await rm(path);
  }
  // Git writes only what is missing.
  const write = ['checkout-index', '-u', '-z', '--stdin'];
  await runSafeGit(worktree, write, { input: found.join('\0'), timeoutMs: WRITE_MS });
}
