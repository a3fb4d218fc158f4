/**
 * Many programs obey files that they find in a folder: editors, coding agents, and git itself. A command
 * can hide such a file where no status and no diff shows it, and it would act outside the sandbox as soon
 * as the engineer opens the worktree. So these files are as before once the worktree is the engineer's
 * again.
 */
import { existsSync } from 'node:fs';
import { cp, lstat, mkdir, readFile, readlink, realpath, rename, rm } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';

import { isWithin } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { runSafeGit } from '../safeGit.ts';
import { filesBelow, findHooks, findPlantable, type PlantableKind } from './findPlantable.ts';
import { cleanGitSettings, leadsToRepository } from './nestedRepositories.ts';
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
  await removePlantedFiles(root, gitDir);
  const notes = notesIn(gitDir);
  const unfinished = `${notes}.new`;
  await rm(unfinished, { recursive: true, force: true });
  await mkdir(unfinished, { recursive: true });
  const paths = [...(await findPlantable(root, gitDir)).keys()];
  for (const path of paths) await copy(root, unfinished, path);
  await rename(unfinished, notes);
}

/**
 * Has to be called whenever the engineer gets the worktree back. Takes back what has changed since the
 * notes were made. Does nothing without notes. If a file can't be removed, the others still are, and
 * then it rejects.
 */
export async function removePlantedFiles(root: string, gitDir: string): Promise<void> {
  if (!hasNotes(gitDir)) return;
  const found = await findPlantable(root, gitDir);
  const failures = await undoChanges(root, gitDir, knownFrom(gitDir), found);
  await rm(notesIn(gitDir), { recursive: true, force: true });
  if (failures.length > 0) throw failures[0];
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
  const hooks = await findHooks(root, runGitDir);
  const found = new Map(hooks.map((path) => [path, 'program'] as const));
  const failures = await undoChanges(root, runGitDir, knownFrom(gitDir), found);
  if (failures.length > 0) throw failures[0];
}

/**
 * Returns the folders with the files that are no danger: the notes, and the engineer's own checkout,
 * because package managers create the same hooks in each.
 */
function knownFrom(gitDir: string): readonly [notes: string, ...string[]] {
  const [, checkout] = /^(.+)\/\.git\/worktrees\/[^/]+$/.exec(gitDir) ?? [];
  return checkout === undefined ? [notesIn(gitDir)] : [notesIn(gitDir), checkout];
}

/** Returns the failures. `gitDir` is the git folder that the worktree has now. */
async function undoChanges(
  root: string,
  gitDir: string,
  known: readonly [notes: string, ...string[]],
  found: ReadonlyMap<string, PlantableKind>,
): Promise<unknown[]> {
  const changed: [path: string, kind: PlantableKind][] = [];
  for (const [path, kind] of found) {
    const isKnown = await Promise.all(known.map((folder) => isSame(root, folder, path)));
    if (!isKnown.includes(true)) changed.push([path, kind]);
  }

  const failures: unknown[] = [];
  async function undo(path: string, kind: PlantableKind): Promise<void> {
    const file = join(root, path);
    if (kind === 'repositoryPointer' && (await leadsToRepository(root, file))) return;
    if (kind === 'repositorySettings') {
      await cleanGitSettings(file);
      return;
    }
    await withPermissions(dirname(file), () => rm(file, { force: true }));
    await copy(known[0], root, path);
  }
  const undoAll = async (files: typeof changed) => {
    for (const [path, kind] of files) {
      await undo(path, kind).catch((error) => failures.push(error));
    }
  };
  // Git looks into the repositories when it lists what it shows.
  await undoAll(changed.filter(([, kind]) => kind !== 'program'));
  const ofPrograms = changed.filter(([, kind]) => kind === 'program');
  if (ofPrograms.length > 0) {
    const shown = await shownByGit(root, gitDir);
    const isHidden = await Promise.all(
      ofPrograms.map(async ([path]) => !(await isShown(root, path, shown))),
    );
    await undoAll(ofPrograms.filter((_file, at) => isHidden[at]));
  }
  return failures;
}

/** Returns the files whose changes the engineer sees. */
async function shownByGit(root: string, gitDir: string): Promise<ReadonlySet<string>> {
  const own = ['--git-dir', gitDir, '--work-tree', root];
  const list = ['ls-files', '-v', '-c', '-o', '--exclude-standard', '-z'];
  // The system's settings may ignore files too.
  const env = { GIT_CONFIG_NOSYSTEM: '0' };
  const options = { env, timeoutMs: LIST_MS, maxOutputBytes: Infinity };
  const listing = await runSafeGit(root, [...own, ...list], options).catch(() => '');
  // A lower-case letter or an S means that the index tells git not to check the file for changes.
  const shown = listing.split('\0').filter((line) => /^[A-RT-Z?] /.test(line));
  return new Set(shown.map((line) => line.slice(2)));
}

const LIST_MS = 60_000;

/** A link's target has to be shown too. */
async function isShown(root: string, path: string, shown: ReadonlySet<string>): Promise<boolean> {
  if (!shown.has(path)) return false;
  if (!(await lstat(join(root, path))).isSymbolicLink()) return true;
  const target = await realpath(join(root, path)).catch(() => undefined);
  if (!target || !isWithin(root, target)) return false;
  return (await filesBelow(root, relative(root, target))).every((file) => shown.has(file));
}

async function isSame(root: string, other: string, path: string): Promise<boolean> {
  const [a, b] = [join(root, path), join(other, path)];
  const [now, before] = await Promise.all([a, b].map((file) => lstat(file).catch(() => undefined)));
  if (!now?.isFile() && !now?.isSymbolicLink()) return false;
  if (now.mode !== before?.mode || now.size !== before.size) return false;
  const read = now.isSymbolicLink() ? (file: string) => readlink(file, 'buffer') : readFile;
  const [content, earlier] = await Promise.all([read(a), read(b)]);
  return content.equals(earlier);
}

/** Does nothing if there is no such file, or none that any program could read. */
async function copy(from: string, to: string, path: string): Promise<void> {
  const file = join(from, path);
  const found = await lstat(file).catch(() => undefined);
  // Anything else, such as a socket, can't be copied.
  if (!found?.isFile() && !found?.isSymbolicLink()) return;
  await cp(file, join(to, path), { verbatimSymlinks: true }).catch((error) => {
    if ((error as NodeJS.ErrnoException).code !== 'EACCES') throw error;
  });
}
