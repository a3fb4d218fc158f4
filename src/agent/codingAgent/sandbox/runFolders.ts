/**
 * Besides the worktree, a session's commands can write a home folder of their own and temporary files.
 * Outside the sandbox, nothing in them is ever opened, and no other session reads them.
 */
import { createHash } from 'node:crypto';
import { existsSync, statSync } from 'node:fs';
import { chmod, mkdir, readdir, realpath, symlink, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { deleteFolders } from './deleteFolders.ts';
import { macFolders, SANDBOX_EXEC } from './profile.ts';
import { canStart } from './sandboxStart.ts';

export interface RunFolders {
  /** Whether there is a sandbox. Without one, no command may run, and nothing that one has written. */
  readonly isGuarded: boolean;
  readonly engineersHome: string;
  readonly worktree: string;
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
 * Creates the folders. Without a sandbox, they are new ones, because git and other programs do what
 * commands have left there.
 */
export async function makeRunFolders({
  engineersHome,
  worktree,
  sandboxExec = SANDBOX_EXEC,
}: RunPlace): Promise<RunFolders> {
  const isGuarded = await canStart(sandboxExec, engineersHome);
  const caches = cachesIn(engineersHome);
  await mkdir(caches, { recursive: true, mode: 0o700 });
  await chmod(caches, 0o700);
  const name = nameOf(worktree);
  const own = join(await realpath(caches), name);
  const now = new Date();
  // Before they are created, so that they can't be taken for unused ones in between.
  await utimes(own, now, now).catch(() => undefined);
  const kind = isGuarded ? '' : 'unguarded-';
  const folders = [join(own, `${kind}home`), join(own, `${kind}tmp`)] as const;
  for (const folder of folders) {
    await mkdir(folder, { recursive: true });
    // A command can have closed it.
    await chmod(folder, 0o700);
  }
  // Fails if it is already there.
  await symlink(worktree, join(own, WORKTREE)).catch(() => undefined);
  const [home, tmp] = folders;
  return { isGuarded, engineersHome, worktree, home, tmp, macSuffix: macSuffix(name) };
}

/** Short and without spaces, because sockets and build scripts can't handle anything else. */
const nameOf = (folder: string) => createHash('sha256').update(folder).digest('hex').slice(0, 10);

/** The folder with all home folders. It may be a link, or lead through some. */
export const cachesIn = (engineersHome: string) => join(engineersHome, '.cache', 'kelvo-coding');

const macSuffix = (name: string) => `kelvo-coding-${name}`;

/** A link to the worktree to which a home folder belongs. */
const WORKTREE = 'worktree';

/**
 * Removes the home folder that belongs to a worktree, with all settings that commands have made. Never
 * rejects.
 */
export async function removeRunFolders(engineersHome: string, worktree: string): Promise<void> {
  await removeOwn(engineersHome, nameOf(await placeOf(worktree)));
}

/** Returns a worktree's path without links, also if it is gone. */
async function placeOf(worktree: string): Promise<string> {
  const parent = dirname(worktree);
  return await realpath(worktree).catch(async () =>
    join(await realpath(parent).catch(() => parent), basename(worktree)),
  );
}

const UNUSED_MS = 30 * 24 * 60 * 60_000;
/** How long another process may take to create a folder. */
const BUSY_MS = 10 * 60_000;

/** Removes what hasn't been used for a month, and what belongs to a worktree that is gone. Never rejects. */
export async function removeUnused(engineersHome: string): Promise<void> {
  const caches = cachesIn(engineersHome);
  for (const name of await readdir(caches).catch(() => [])) {
    const own = join(caches, name);
    const keptMs = existsSync(join(own, WORKTREE)) ? UNUSED_MS : BUSY_MS;
    const usedMs = statSync(own, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
    if (Date.now() - usedMs > keptMs) await removeOwn(engineersHome, name);
  }
}

async function removeOwn(engineersHome: string, name: string): Promise<void> {
  const folders = [
    join(cachesIn(engineersHome), name),
    ...macFolders(await realpath(tmpdir()), macSuffix(name)),
  ];
  await deleteFolders(folders).catch((error: unknown) =>
    console.error('[coding-agent] unused folders could not be deleted:', errorText(error)),
  );
}
