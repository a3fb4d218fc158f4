/**
 * The folders of a run, which are all that commands can write: a copy of the repository, a home folder
 * and temporary files. Outside the sandbox, nothing in them is ever opened.
 */
import { createHash } from 'node:crypto';
import { chmod, mkdir, realpath, symlink, utimes } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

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
  // Short and without spaces, because sockets and build scripts can't handle anything else.
  const name = createHash('sha256').update(repository).digest('hex').slice(0, 10);
  const caches = await makePrivateFolder(join(engineersHome, '.cache', 'kelvo-coding'));
  const copies = await makePrivateFolder(join(engineersHome, 'Kelvo', 'coding', 'copies'));
  const shared = join(caches, name);
  const copy = join(copies, name, basename(worktree));
  const now = new Date();
  // Before they are created, so that they can't be taken for unused ones in between.
  await utimes(shared, now, now).catch(() => undefined);
  const [home, tmp] = [join(shared, 'home'), join(shared, 'tmp')];
  await Promise.all([copy, home, tmp].map((path) => mkdir(path, { recursive: true })));
  // Fails if it is already there.
  await symlink(repository, join(shared, REPOSITORY)).catch(() => undefined);
  return { engineersHome, copy, home, tmp, macSuffix: `kelvo-coding-${name}` };
}

/** A link to the repository that uses the folders. */
const REPOSITORY = 'repository';

/** Returns its path without links. */
async function makePrivateFolder(path: string): Promise<string> {
  await mkdir(path, { recursive: true, mode: 0o700 });
  await chmod(path, 0o700);
  return await realpath(path);
}

/**
 * macOS gives each user three neighbouring folders for temporary files, caches and more, and some
 * programs ask the system for them. A variable leads commands to a folder inside each.
 */
export function macFolders(systemTmp: string, suffix: string): string[] {
  if (!/^\/private\/var\/folders\/[^/]+\/[^/]+\/T$/.test(systemTmp)) return [];
  return ['0', 'C', 'T'].map((name) => join(dirname(systemTmp), name, suffix));
}
