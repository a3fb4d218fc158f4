/**
 * Many programs obey files that they find in a folder: editors, coding agents, and git itself. A command
 * can hide such a file where no status and no diff shows it, and it would act outside the sandbox as soon
 * as the engineer opens the worktree. So these files are as before once the worktree is the engineer's
 * again, and what has changed is kept elsewhere.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { cp, lstat, mkdir, readFile, readlink, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';

import { runSafeGit } from '../git/safeGit.ts';
import {
  findHooks,
  findPlantable,
  hooksFolders,
  isObeyed,
  type PlantableKind,
} from './findPlantable.ts';
import { addMissingHooks } from './missingHooks.ts';
import { createMover } from './movedFiles.ts';
import { cleanGitSettings, leadsToRepository } from './nestedRepositories.ts';
import { submoduleGitDir } from './submodules.ts';
import { findVisible } from './visibleFiles.ts';
import { withPermissions } from './withPermissions.ts';

/** Commands can't write there, and git looks only for files with certain names. */
const notesIn = (gitDir: string) => join(gitDir, 'hooks', 'kelvo-before');

/** Returns whether a run has worked there and nothing has been taken back yet. */
export const hasNotes = (gitDir: string): boolean => existsSync(notesIn(gitDir));

/**
 * Has to be called before a run's first command. `gitDir` is the engineer's git folder for the worktree.
 * The notes are kept there, so the worktree can still be cleaned after a crash.
 */
export async function notePlantableFiles(root: string, gitDir: string): Promise<void> {
  try {
    await removePlantedFiles(root, gitDir);
  } catch {
    // The earlier notes still hold for everything else, and this is tried again at the end.
    return;
  }
  const notes = notesIn(gitDir);
  const unfinished = `${notes}.new`;
  await rm(unfinished, { recursive: true, force: true });
  await mkdir(unfinished, { recursive: true });
  const found = await findPlantable(root);
  const hooks = await findHooks(root, await hooksFolders(root, gitDir));
  for (const path of new Set([...found.keys(), ...hooks])) {
    await copy(join(root, path), join(unfinished, path)).catch((error) => {
      // No program can read it either.
      if ((error as NodeJS.ErrnoException).code !== 'EACCES') throw error;
    });
  }
  await rename(unfinished, notes);
}

/**
 * Has to be called whenever the engineer gets the worktree back. Moves out what has changed since the
 * notes were made, and puts back what was there before. Does nothing without notes. If it fails for one
 * file, it still does the others, and then it rejects and keeps the notes for the next attempt.
 */
export async function removePlantedFiles(root: string, gitDir: string): Promise<void> {
  if (!hasNotes(gitDir)) return;
  await undoChanges(root, gitDir, gitDir, await findPlantable(root));
  await rm(notesIn(gitDir), { recursive: true, force: true });
}

/**
 * Does the same for hooks alone. Has to be called after each command, because the engineer may commit
 * while the run works. `runGitDir` is the git folder that the worktree has until then.
 */
export async function removePlantedHooks(
  root: string,
  gitDir: string,
  runGitDir: string,
): Promise<void> {
  await undoChanges(root, gitDir, runGitDir, new Map());
}

/**
 * Undoes what has changed in all hooks and in the files in `found`. `currentGitDir` is the git folder that
 * the worktree has now. Rejects if it failed for any file.
 */
async function undoChanges(
  root: string,
  gitDir: string,
  currentGitDir: string,
  found: ReadonlyMap<string, PlantableKind>,
): Promise<void> {
  const notes = notesIn(gitDir);
  const checkout = checkoutOf(gitDir);
  const folders = await hooksFolders(root, currentGitDir);
  const hooks = (await findHooks(root, folders)).map((path) => [path, 'hook'] as const);
  // Also before the search, because one of these files may make git ignore the others.
  if (checkout !== undefined) await addMissingHooks(root, folders, checkout);
  const changed: [path: string, kind: PlantableKind][] = [];
  for (const [path, kind] of new Map([...found, ...hooks])) {
    if (!(await isKnown(root, gitDir, path))) changed.push([path, kind]);
  }

  const failures: unknown[] = [];
  const moveOut = createMover(root);
  async function undo(path: string, kind: PlantableKind): Promise<void> {
    const file = join(root, path);
    const before = join(notes, path);
    if (kind === 'repositoryPointer') {
      const isSubmodule = (await submoduleGitDir(root, dirname(file))) !== undefined;
      if (isSubmodule || (await leadsToRepository(root, file))) return;
    }
    if (kind === 'repositorySettings') {
      await cleanGitSettings(file, before, () => moveOut(path));
      return;
    }
    // Nothing has ever run these.
    if (kind === 'repositoryHook' && path.endsWith('.sample') && !existsSync(before)) return;
    await replace(file, before, (prepare) => moveOut(path, prepare));
  }
  const undoAll = async (files: typeof changed) => {
    for (const [path, kind] of files) {
      await undo(path, kind).catch((error) => failures.push(error));
    }
  };
  const isOfRepository = (kind: PlantableKind) => kind !== 'program' && kind !== 'hook';
  // Git looks into the repositories when it lists what it shows.
  await undoAll(changed.filter(([, kind]) => isOfRepository(kind)));
  const others = changed.filter(([, kind]) => !isOfRepository(kind));
  if (others.length > 0) {
    const isVisible = await findVisible(root, currentGitDir);
    const hidden: typeof changed = [];
    for (const [path, kind] of others) {
      const isHidden = !(await isVisible(path, kind === 'hook').catch(() => false));
      if (isHidden) hidden.push([path, kind]);
    }
    await undoAll(hidden);
    if (checkout !== undefined) {
      await addMissingHooks(root, await hooksFolders(root, currentGitDir), checkout);
    }
  }
  if (failures.length > 0) throw failures[0];
}

/**
 * Returns those of the paths that name settings which the engineer won't find there, because they are new
 * or changed and git ignores them.
 */
export async function findHiddenSettings(
  root: string,
  gitDir: string,
  paths: readonly string[],
): Promise<string[]> {
  const named = paths.filter((path) => path.split('/').some(isObeyed)).slice(0, MAX_PATHS);
  if (named.length === 0) return [];
  const list = ['ls-files', '-o', '-i', '--exclude-standard', '-z', '--'];
  const ignored = await runSafeGit(root, [...list, ...named.map((path) => `:(literal)${path}`)])
    // A path may lead out of the worktree.
    .catch(() => '');
  const files = ignored.split('\0').filter(Boolean).slice(0, MAX_PATHS);
  const known = await Promise.all(files.map((file) => isKnown(root, gitDir, file)));
  return files.filter((_file, at) => !known[at]);
}

const MAX_PATHS = 20;

/** Package managers create the same hooks and settings in each checkout. */
async function isKnown(root: string, gitDir: string, path: string): Promise<boolean> {
  const checkout = checkoutOf(gitDir);
  return (
    (await isSame(root, notesIn(gitDir), path)) ||
    (checkout !== undefined && (await isSame(root, checkout, path)))
  );
}

/** Returns the engineer's own checkout, if the worktree isn't that itself. */
const checkoutOf = (gitDir: string) => /^(.+)\/\.git\/worktrees\/[^/]+$/.exec(gitDir)?.[1];

/** Puts what was there before in the place of a file, if there was anything. */
async function replace(
  file: string,
  before: string,
  moveOut: (prepare: () => Promise<void>) => Promise<void>,
): Promise<void> {
  const folder = dirname(file);
  const ready = join(folder, randomUUID());
  try {
    // Copied first, because the disk may be full.
    await moveOut(() => withPermissions(folder, () => copy(before, ready)));
    await rename(ready, file).catch((error) => {
      // There was nothing before.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    });
  } finally {
    await rm(ready, { recursive: true, force: true });
  }
}

async function isSame(root: string, other: string, path: string): Promise<boolean> {
  const [a, b] = [join(root, path), join(other, path)];
  const [now, before] = await Promise.all([a, b].map((file) => lstat(file).catch(() => undefined)));
  if (!now?.isFile() && !now?.isSymbolicLink()) return false;
  if (!before || now.size !== before.size) return false;
  // What others may do depends on who has created it.
  if ((now.mode & OWN_MODE) !== (before.mode & OWN_MODE)) return false;
  const read = now.isSymbolicLink() ? (file: string) => readlink(file, 'buffer') : readFile;
  const [content, earlier] = await Promise.all([read(a), read(b)]);
  return content.equals(earlier);
}

/** The kind of file, and what its owner may do. */
const OWN_MODE = 0o177_700;

/** Does nothing if there is no such file. */
async function copy(from: string, to: string): Promise<void> {
  const found = await lstat(from).catch(() => undefined);
  // Anything else, such as a socket, can't be copied.
  if (!found?.isFile() && !found?.isSymbolicLink() && !found?.isDirectory()) return;
  await cp(from, to, { recursive: true, verbatimSymlinks: true });
}
