/**
 * Branches and commits, read from git's own files, because starting git takes a hundred times as long.
 * Git is asked if it keeps them in another way, or if the folder is a repository itself or only a part of
 * a checkout.
 */
import { existsSync } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';

import { commonFolder, gitFolder } from './gitFolders.ts';
import { runSafeGit } from './safeGit.ts';

const COMMIT = /^[0-9a-f]{40,64}$/;

/** Commands write these files too. This program would crash if one had hundreds of millions of lines. */
const MAX_BYTES = 16 * 1024 * 1024;

/** Returns an empty text if nothing is there, and undefined if only git can read it. */
async function readText(...path: string[]): Promise<string | undefined> {
  const file = join(...path);
  const found = await stat(file).catch(() => undefined);
  if (!found) return '';
  if (!found.isFile() || found.size > MAX_BYTES) return undefined;
  return (await readFile(file, 'utf8').catch(() => '')).trimEnd();
}

/** Returns the current commit, or undefined if there is none. */
export async function headCommit(folder: string): Promise<string | undefined> {
  return (
    (await readHead(folder))?.commit ?? (await ask(folder, 'rev-parse', '--verify', '-q', 'HEAD'))
  );
}

/** Returns the current branch, "HEAD" if there is none, or undefined if nothing is committed yet. */
export async function currentBranch(folder: string): Promise<string | undefined> {
  return (
    (await readHead(folder))?.branch ?? (await ask(folder, 'rev-parse', '--abbrev-ref', 'HEAD'))
  );
}

/** Returns the branch's commit, or undefined if there is no such branch. */
export async function branchCommit(folder: string, branch: string): Promise<string | undefined> {
  const ref = `refs/heads/${branch}`;
  return (await readCommit(folder, ref)) ?? (await ask(folder, 'rev-parse', '--verify', '-q', ref));
}

/**
 * Returns what follows "kelvo/" in the names of branches, at least up to the next slash. None if the folder
 * isn't a repository.
 */
export async function kelvoBranches(folder: string): Promise<string[]> {
  const common = await commonFolder(folder).catch(() => undefined);
  const packed = common && (await readText(common, 'packed-refs'));
  if (common === undefined || packed === undefined || existsSync(join(common, 'reftable'))) {
    const list = ['for-each-ref', '--format=%(refname:lstrip=3)', KELVO];
    return (await ask(folder, ...list))?.split('\n') ?? [];
  }
  const entries = await readdir(join(common, KELVO)).catch(() => []);
  const names = packed.matchAll(/^\S+ refs\/heads\/kelvo\/(.+)$/gm);
  return [...entries, ...Array.from(names, ([, name = '']) => name)];
}

/**
 * Deletes a branch that isn't checked out and, if `commit` is given, leads there. `git branch -d` would also replace
 * the file with git's settings, and whatever command is running in another session could then write them.
 */
export async function deleteBranch(folder: string, branch: string, commit = ''): Promise<void> {
  const ref = `refs/heads/${branch}`;
  const checkout = await ask(folder, 'for-each-ref', '--format=%(worktreepath)', ref);
  if (checkout === undefined) await ask(folder, 'update-ref', '--no-deref', '-d', ref, commit);
}

const KELVO = 'refs/heads/kelvo';

async function readHead(folder: string) {
  const own = await gitFolder(folder).catch(() => undefined);
  if (own === undefined) return undefined;
  const head = (await readText(own, 'HEAD')) ?? '';
  if (COMMIT.test(head)) return { commit: head };
  const [, ref = '', branch] = /^ref: (refs\/heads\/(.+))$/.exec(head) ?? [];
  const commit = await readCommit(folder, ref);
  return commit === undefined ? undefined : { commit, branch };
}

async function readCommit(folder: string, ref: string): Promise<string | undefined> {
  const common = await commonFolder(folder).catch(() => undefined);
  if (common === undefined) return undefined;
  const loose = await readText(common, ref);
  const packed = loose ? [] : (await readText(common, 'packed-refs'))?.split('\n');
  const commit = loose || packed?.find((line) => line.endsWith(` ${ref}`))?.split(' ', 1)[0];
  return COMMIT.test(commit ?? '') ? commit : undefined;
}

const ask = (folder: string, ...args: string[]): Promise<string | undefined> =>
  runSafeGit(folder, args, { timeoutMs: 30_000 }).then(
    (output) => output.trim() || undefined,
    () => undefined,
  );
