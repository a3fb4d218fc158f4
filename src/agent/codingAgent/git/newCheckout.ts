/** New checkouts, in which the engineer's own git finds no changes, whatever filters it runs. */
import { existsSync } from 'node:fs';
import { lstat, lutimes, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';

import { changesWorktree, type Filter, isForLfs, withoutFilters } from './filters.ts';
import { findFilters, runSafeGit } from './safeGit.ts';

/** For repositories that are large or on a slow disk. */
const WRITE_MS = 15 * 60_000;

/**
 * Runs the git command in `cwd` that fills a new checkout. Its files stay as git stores them, so nobody who
 * works there reads what the repository encrypts. Only files in Git LFS are written as the engineer has
 * them.
 */
export async function fillCheckout(
  cwd: string,
  args: readonly string[],
  checkout: string,
): Promise<void> {
  const filters = await findFilters(cwd);
  const env = withoutFilters(filters);
  await runSafeGit(cwd, args, { env, timeoutMs: WRITE_MS });
  if (filters.length === 0) return;
  const filesOf = await findFiltered(checkout);
  const filesWith = (isWanted: (filter: Filter) => boolean) =>
    filters.filter(isWanted).flatMap(({ name }) => filesOf.get(name) ?? []);
  await markUnchanged(
    checkout,
    filesWith((filter) => !isForLfs(filter)),
    env,
  );
  // Git would otherwise compare them with what their filter makes of them.
  const hidden = filesWith(changesWorktree);
  const skip = ['update-index', '--skip-worktree', '-z', '--stdin'];
  if (hidden.length > 0) await runSafeGit(checkout, skip, { env, input: hidden.join('\0') });
  await writeLfsFiles(checkout, filesWith(isForLfs));
}

/** Returns the files that have a filter, by its name. */
async function findFiltered(checkout: string): Promise<Map<string, string[]>> {
  const all = { maxOutputBytes: Infinity };
  const input = await runSafeGit(checkout, ['ls-files', '-z'], all);
  const check = ['check-attr', '-z', '--stdin', 'filter'];
  const fields = (await runSafeGit(checkout, check, { ...all, input })).split('\0');
  const found = new Map<string, string[]>();
  for (let at = 0; at + 2 < fields.length; at += 3) {
    const [file = '', , name = ''] = fields.slice(at, at + 3);
    if (name === 'unspecified') continue;
    const files = found.get(name) ?? [];
    found.set(name, files);
    files.push(file);
  }
  return found;
}

/**
 * Makes git's index say that the files are as they are stored. It only relies on that for files that are
 * older than itself, and passes all others through their filter again.
 */
async function markUnchanged(
  checkout: string,
  files: readonly string[],
  env: Readonly<Record<string, string>>,
): Promise<void> {
  if (files.length === 0) return;
  const before = new Date(Date.now() - 10_000);
  for (const file of files) {
    // Some may not be there, as in a sparse checkout.
    await lutimes(join(checkout, file), before, before).catch(() => undefined);
  }
  await runSafeGit(checkout, ['update-index', '-q', '--refresh'], { env, timeoutMs: WRITE_MS });
}

/** Git may also contain some of these files as a whole, instead of a pointer. */
const MAX_POINTER_BYTES = 1024;

/** Writes those of the files that the engineer has. The others stay pointers. */
async function writeLfsFiles(checkout: string, files: readonly string[]): Promise<void> {
  if (files.length === 0) return;
  // Fails if Git LFS isn't installed.
  const places = await runSafeGit(checkout, ['lfs', 'env']).catch(() => '');
  const stores = [...places.matchAll(/^Local(?:MediaDir|ReferenceDirs)=(.+)$/gm)].flatMap(
    ([, paths = '']) => paths.split(', '),
  );
  const found: string[] = [];
  for (const file of files) {
    const path = join(checkout, file);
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
  await runSafeGit(checkout, write, { input: found.join('\0'), timeoutMs: WRITE_MS });
}
