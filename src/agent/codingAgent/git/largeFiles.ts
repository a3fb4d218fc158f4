import { existsSync } from 'node:fs';
import { readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';

import { runSafeGit } from './safeGit.ts';

/** For repositories that are large or on a slow disk. */
const WRITE_MS = 15 * 60_000;

/** Git may also contain some of these files as a whole. */
const MAX_NAME_BYTES = 1024;

/**
 * Added to the arguments of `git worktree add`, this leaves out the content of large files. Otherwise,
 * each one that the engineer doesn't have would be looked for elsewhere, and leave a long report in
 * their repository.
 */
export const WITHOUT_LARGE_FILES = ['-c', 'lfs.fetchExclude=*'];

/**
 * Writes the content of large files to a new worktree, as far as the engineer has it. The other files
 * contain its name, as git stores it.
 */
export async function writeLargeFiles(worktree: string): Promise<void> {
  const files = await runSafeGit(worktree, ['ls-files', '-z', ':(attr:filter=lfs)']);
  if (files === '') return;
  // Fails if the program for large files isn't installed.
  const places = await runSafeGit(worktree, ['lfs', 'env']).catch(() => '');
  const stores = [...places.matchAll(/^Local(?:MediaDir|ReferenceDirs)=(.+)$/gm)].flatMap(
    ([, paths = '']) => paths.split(', '),
  );
  const found: string[] = [];
  for (const file of files.split('\0').filter(Boolean)) {
    const path = join(worktree, file);
    const { size } = await stat(path).catch(() => ({ size: Infinity }));
    const text = size <= MAX_NAME_BYTES ? await readFile(path, 'utf8') : '';
    const [, name] = /^oid sha256:([0-9a-f]{64})$/m.exec(text) ?? [];
    if (!name) continue;
    const stored = join(name.slice(0, 2), name.slice(2, 4), name);
    if (!stores.some((store) => existsSync(join(store, stored)))) continue;
    found.push(file);
    await rm(path);
  }
  // Git writes only what is missing.
  const write = ['checkout-index', '-u', '-z', '--stdin'];
  await runSafeGit(worktree, write, { input: found.join('\0'), timeoutMs: WRITE_MS });
}
