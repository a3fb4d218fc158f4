/**
 * The folders of a run, which are all that commands can write: a copy of the repository, a home folder
 * and temporary files. Outside the sandbox, nothing in them is ever opened.
 */
import { createHash, randomUUID } from 'node:crypto';
import { existsSync, renameSync, statSync } from 'node:fs';
import {
  chmod,
  mkdir,
  mkdtemp,
  readdir,
  realpath,
  rm,
  rmdir,
  symlink,
  utimes,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import { macFolders, runProfile, SANDBOX_EXEC } from './profile.ts';

export interface RunFolders {
  readonly engineersHome: string;
  /** Belongs to the run alone, and is kept for the next one, with the packages that are installed. */
  readonly copy: string;
  /** All runs in a repository share this one and the next. */
  readonly home: string;
  readonly tmp: string;
  /** The name of the commands' folder inside the Mac's own for temporary files and caches. */
  readonly macSuffix: string;
}

/**
 * Creates the folders. `repository` and `worktree` are paths without links. Each repository has its own
 * home folder, because what a command leaves there can change what later ones build.
 */
export async function makeRunFolders(
  engineersHome: string,
  repository: string,
  worktree: string,
): Promise<RunFolders> {
  const name = nameOf(repository);
  const [caches, copies] = await Promise.all(
    parentFolders(engineersHome).map(async (path) => {
      await mkdir(path, { recursive: true, mode: 0o700 });
      await chmod(path, 0o700);
      return await realpath(path);
    }),
  );
  const shared = join(caches!, name);
  const copy = join(copies!, name, basename(worktree));
  const now = new Date();
  // Before they are created, so that they can't be taken for unused ones in between.
  await Promise.all([shared, copy].map((path) => utimes(path, now, now).catch(() => undefined)));
  const [home, tmp] = [join(shared, 'home'), join(shared, 'tmp')];
  await Promise.all([copy, home, tmp].map((path) => mkdir(path, { recursive: true })));
  // A command can have closed them.
  await Promise.all([copy, home, tmp].map((path) => chmod(path, 0o700)));
  // Fails if it is already there.
  await symlink(repository, join(shared, REPOSITORY)).catch(() => undefined);
  return { engineersHome, copy, home, tmp, macSuffix: macSuffix(name) };
}

/** Short and without spaces, because sockets and build scripts can't handle anything else. */
const nameOf = (repository: string) =>
  createHash('sha256').update(repository).digest('hex').slice(0, 10);

/** The folders with all home folders, and with all copies. */
const parentFolders = (engineersHome: string) => [
  join(engineersHome, '.cache', 'kelvo-coding'),
  join(engineersHome, 'Kelvo', 'coding', 'copies'),
];

const macSuffix = (name: string) => `kelvo-coding-${name}`;

/** A link to the repository that uses the home folder. */
const REPOSITORY = 'repository';

/** Removes the copy that belongs to a worktree, with any work that only it has. Never rejects. */
export async function removeCopy(
  engineersHome: string,
  repository: string,
  worktree: string,
  sandboxExec: string = SANDBOX_EXEC,
): Promise<void> {
  const [, copies = ''] = parentFolders(engineersHome);
  const copy = join(copies, nameOf(repository), basename(worktree));
  await rm(openMark(copy), { force: true });
  await removeIf(() => true, copy, engineersHome, sandboxExec);
}

/** A file that is there while a copy may hold work that the engineer doesn't have. */
export const openMark = (copy: string): string => `${copy}.open`;

const UNUSED_MS = 30 * 24 * 60 * 60_000;
/** How long another process may take to create a folder. */
const CREATION_MS = 60_000;

/** Removes what hasn't been used for a month, and what belongs to a repository that is gone. */
export async function removeUnused(engineersHome: string, sandboxExec: string): Promise<void> {
  const [caches = '', copies = ''] = parentFolders(engineersHome);
  const removeOld = (path: string, name: string) => {
    const keptMs = existsSync(join(caches, name, REPOSITORY)) ? UNUSED_MS : CREATION_MS;
    const isUnused = () =>
      Date.now() - statSync(path).mtimeMs > keptMs && !existsSync(openMark(path));
    return removeIf(isUnused, path, engineersHome, sandboxExec);
  };
  for (const name of await foldersIn(copies)) {
    for (const copy of await foldersIn(join(copies, name))) {
      await removeOld(join(copies, name, copy), name);
    }
    // Fails if anything is left.
    await rmdir(join(copies, name)).catch(() => undefined);
  }
  const systemTmp = await realpath(tmpdir());
  for (const name of await foldersIn(caches)) {
    if (!(await removeOld(join(caches, name), name))) continue;
    for (const folder of macFolders(systemTmp, macSuffix(name))) {
      await removeIf(() => true, folder, engineersHome, sandboxExec);
    }
  }
}

async function foldersIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
}

const REMOVED = '.removed-';

/** Returns whether the folder is removed. */
async function removeIf(
  isUnused: () => boolean,
  path: string,
  engineersHome: string,
  sandboxExec: string,
): Promise<boolean> {
  // The program may have been killed while it removed this one.
  const isAgain = path.includes(REMOVED);
  const removed = isAgain ? path : `${path}${REMOVED}${randomUUID()}`;
  try {
    // Without a pause, so that no run can start to use the folder in between.
    if (!isAgain) {
      if (!isUnused()) return false;
      renameSync(path, removed);
    }
  } catch {
    // Another process has just removed it.
    return false;
  }
  try {
    await emptyFolder(removed, engineersHome, sandboxExec);
    await rmdir(removed);
  } catch (error) {
    console.error('[coding-agent] an unused folder could not be deleted:', errorText(error));
  }
  return true;
}

/** There may be hundreds of thousands of files. */
const REMOVAL_MS = 10 * 60_000;

/** Some package managers leave folders that can't be written to. */
const EMPTY = `
cd "$0" || { chmod u+rwx "$0" && cd "$0"; } || exit
remove() { find . -mindepth 1 -maxdepth 1 -exec rm -rf {} +; }
remove 2> /dev/null || { chmod -R u+rwX .; remove; }
`;

/** Works in a sandbox that can write nothing else, because commands can have left anything there. */
async function emptyFolder(
  folder: string,
  engineersHome: string,
  sandboxExec: string,
): Promise<void> {
  const tmp = await realpath(await mkdtemp(join(tmpdir(), 'kelvo-removal-')));
  const folders = { engineersHome, copy: folder, home: folder, tmp, macSuffix: '' };
  const profile = runProfile({ folders, lent: [], hidden: [], systemTmp: '' });
  const sandbox = existsSync(sandboxExec) ? [sandboxExec, '-p', profile] : [];
  const [command, ...args] = [...sandbox, '/bin/bash', '-c', EMPTY, folder];
  const { code, stderr } = await runProgram(command, args, {
    cwd: '/',
    env: { PATH: '/usr/bin:/bin', TMPDIR: tmp },
    timeoutMs: REMOVAL_MS,
  });
  await rm(tmp, { recursive: true, force: true });
  if (code !== 0) throw new Error(stderr);
}
