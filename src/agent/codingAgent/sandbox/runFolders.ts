/**
 * The folders of a run, which are all that commands can write: a copy of the repository, a home folder
 * and temporary files. Outside the sandbox, nothing in them is ever opened, and no other session reads
 * them.
 */
import { createHash, randomUUID } from 'node:crypto';
import { existsSync, renameSync, statSync, utimesSync } from 'node:fs';
import { chmod, mkdir, readdir, realpath, rm, rmdir, symlink, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { macFolders, SANDBOX_EXEC } from './profile.ts';
import { canStart, runOnFolders } from './sandboxStart.ts';

export interface RunFolders {
  /** Whether there is a sandbox. Without one, no command may run, and nothing that one has written. */
  readonly isGuarded: boolean;
  readonly engineersHome: string;
  readonly copy: string;
  readonly home: string;
  readonly tmp: string;
  /** The name of the commands' folder inside the Mac's own for temporary files and caches. */
  readonly macSuffix: string;
}

interface RunPlace {
  readonly engineersHome: string;
  /** A path without links. */
  readonly worktree: string;
  readonly sandboxExec?: string | undefined;
}

/**
 * Creates the folders. Without a sandbox, they are new ones, because git and other programs do what commands
 * have left there. Only a copy with work that the engineer doesn't have stays.
 */
export async function makeRunFolders({
  engineersHome,
  worktree,
  sandboxExec = SANDBOX_EXEC,
}: RunPlace): Promise<RunFolders> {
  const isGuarded = await canStart(sandboxExec, engineersHome);
  const name = nameOf(worktree);
  const [caches = '', copies = ''] = await Promise.all(
    parentFolders(engineersHome).map(async (path) => {
      await mkdir(path, { recursive: true, mode: 0o700 });
      await chmod(path, 0o700);
      return await realpath(path);
    }),
  );
  const own = join(caches, name);
  const copy = copyIn(copies, worktree);
  if (!isGuarded && !existsSync(openMark(copy))) {
    void removeFolders(setAside(copy), engineersHome, sandboxExec);
    if (existsSync(copy)) throw new Error(`${copy} could not be replaced.`);
  }
  const now = new Date();
  // Before they are created, so that they can't be taken for unused ones in between.
  await Promise.all([own, copy].map((path) => utimes(path, now, now).catch(() => undefined)));
  const kind = isGuarded ? '' : 'unguarded-';
  const [home, tmp] = [join(own, `${kind}home`), join(own, `${kind}tmp`)];
  const folders = [copy, home, tmp];
  await Promise.all(folders.map((path) => mkdir(path, { recursive: true })));
  // A command can have closed them.
  await Promise.all(folders.map((path) => chmod(path, 0o700)));
  // These fail if they are already there.
  await symlink(worktree, join(own, WORKTREE)).catch(() => undefined);
  await symlink(dirname(worktree), join(dirname(copy), WORKTREES)).catch(() => undefined);
  return { isGuarded, engineersHome, copy, home, tmp, macSuffix: macSuffix(name) };
}

/** Short and without spaces, because sockets and build scripts can't handle anything else. */
const nameOf = (folder: string) => createHash('sha256').update(folder).digest('hex').slice(0, 10);

/** The folders with all home folders, and with all copies. They may be links, or lead through some. */
export const parentFolders = (engineersHome: string) => [
  join(engineersHome, '.cache', 'kelvo-coding'),
  join(engineersHome, 'Kelvo', 'coding', 'copies'),
];

const macSuffix = (name: string) => `kelvo-coding-${name}`;

/** Returns the commands' folders inside the Mac's own for temporary files and caches. */
const ownMacFolders = async (name: string): Promise<string[]> =>
  macFolders(await realpath(tmpdir()), macSuffix(name)).filter((path) => existsSync(path));

/** A link to the worktree to which a home folder belongs. */
const WORKTREE = 'worktree';

/**
 * A link to the folder that contains the worktrees of these copies. No worktree's name starts with a
 * dot.
 */
const WORKTREES = '.worktrees';

/**
 * Depends on the worktree alone, so that work is found again after the engineer has moved their
 * repository.
 */
const copyIn = (copies: string, worktree: string) =>
  join(copies, nameOf(dirname(worktree)), basename(worktree));

/** Returns where the copy of a worktree is, or would be. */
export const copyFolder = (engineersHome: string, worktree: string): string =>
  copyIn(parentFolders(engineersHome)[1]!, worktree);

/**
 * Removes the copy that belongs to a worktree, with any work that only it has, and the home folder with
 * all settings that commands have made. Never rejects.
 */
export async function removeRunFolders(
  engineersHome: string,
  worktree: string,
  sandboxExec: string = SANDBOX_EXEC,
): Promise<void> {
  const copy = copyFolder(engineersHome, worktree);
  await rm(openMark(copy), { force: true });
  const name = nameOf(worktree);
  const own = join(parentFolders(engineersHome)[0]!, name);
  const removed = [copy, own, ...(await ownMacFolders(name))].flatMap((path) => setAside(path));
  await removeFolders(removed, engineersHome, sandboxExec);
}

/** A file that is there while a copy may hold work that the engineer doesn't have. */
export const openMark = (copy: string): string => `${copy}.open`;

const UNUSED_MS = 30 * 24 * 60 * 60_000;
/** How long another process may take to create a folder, or to remove one. */
const BUSY_MS = 10 * 60_000;

/**
 * Removes what hasn't been used for a month, and what belongs to a repository or worktree that is gone.
 * Never rejects.
 */
export async function removeUnused(engineersHome: string, sandboxExec: string): Promise<void> {
  const [caches = '', copies = ''] = parentFolders(engineersHome);
  const removed: string[] = [];
  const setOldAside = (path: string, owner: string) => {
    const keptMs = existsSync(owner) ? UNUSED_MS : BUSY_MS;
    removed.push(
      ...setAside(path, (usedMs) => Date.now() - usedMs > keptMs && !existsSync(openMark(path))),
    );
  };
  const names = await foldersIn(copies);
  for (const name of names) {
    const all = await foldersIn(join(copies, name));
    all.forEach((copy) =>
      setOldAside(join(copies, name, copy), join(copies, name, WORKTREES, copy)),
    );
  }
  for (const name of await foldersIn(caches)) {
    const before = removed.length;
    setOldAside(join(caches, name), join(caches, name, WORKTREE));
    if (removed.length > before) removed.push(...(await ownMacFolders(name)));
  }
  await removeFolders(removed, engineersHome, sandboxExec);
  await Promise.all(names.map((name) => removeEmpty(join(copies, name))));
}

/** Removes a folder for copies, unless there are any or work is left. */
async function removeEmpty(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  if (names.some((name) => name !== WORKTREES)) return;
  await rm(join(folder, WORKTREES), { force: true });
  await rmdir(folder).catch(() => undefined);
}

async function foldersIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
}

const SET_ASIDE = '.removed-';

/**
 * Renames a folder that isn't used any more, so that no run can start to use it. Returns its new path,
 * or nothing if it is used or isn't there.
 */
function setAside(path: string, isUnused = (_usedMs: number) => true): string[] {
  try {
    // Without a pause in between.
    if (!isUnused(statSync(path).mtimeMs)) return [];
    // The program may have been killed while it removed this one.
    const removed = path.includes(SET_ASIDE) ? path : `${path}${SET_ASIDE}${randomUUID()}`;
    renameSync(path, removed);
    // So that no other process removes it too.
    utimesSync(removed, new Date(), new Date());
    return [removed];
  } catch {
    return [];
  }
}

/** Some package managers leave folders that can't be written to. */
const EMPTY = `
remove() { find . -mindepth 1 -maxdepth 1 -exec rm -rf {} +; }
for folder; do
  cd "$folder" 2> /dev/null || { chmod u+rwx "$folder" && cd "$folder"; } || continue
  remove 2> /dev/null || { chmod -R u+rwX .; remove; }
done
`;

/**
 * Empties the folders in a sandbox that can write nothing else, because commands can have left anything
 * there.
 */
async function removeFolders(
  removed: readonly string[],
  engineersHome: string,
  sandboxExec: string,
): Promise<void> {
  if (removed.length === 0) return;
  try {
    const options = { engineersHome, folders: removed, timeoutMs: BUSY_MS };
    // Without a sandbox, nothing runs that could lead this elsewhere meanwhile.
    const guard = (await canStart(sandboxExec, engineersHome)) ? sandboxExec : undefined;
    const { stderr } = await runOnFolders(guard, EMPTY, options);
    if (stderr) console.error('[coding-agent] unused files could not be deleted:', stderr);
    await Promise.all(removed.map((folder) => rmdir(folder)));
  } catch (error) {
    console.error('[coding-agent] unused folders could not be deleted:', errorText(error));
  }
}
