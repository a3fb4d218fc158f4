/**
 * The home folder and the temporary files that belong to the commands. Commands can't write to the
 * engineer's own, because programs outside the sandbox run and trust what is in those.
 */
import { createHash, randomUUID } from 'node:crypto';
import { existsSync, renameSync, statSync } from 'node:fs';
import { chmod, mkdir, readdir, realpath, rm, symlink, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { runProgram } from '../../../shared/runProgram.ts';

export interface CommandFolders {
  readonly engineersHome: string;
  readonly home: string;
  readonly tmp: string;
  /** The name of the commands' folder inside the Mac's own for temporary files and caches. */
  readonly macSuffix: string;
}

/**
 * Creates the folders. Each repository has its own, because what a command leaves there can change what
 * later ones build. They are kept between runs, so that the next installation finds its packages, until
 * the repository is gone or hasn't been used for a month.
 */
export async function makeCommandFolders(
  engineersHome: string,
  repository: string,
): Promise<CommandFolders> {
  // Short and without spaces, because sockets and build scripts can't handle anything else. Earlier
  // versions used two more letters, and their folders aren't used any more.
  const name = createHash('sha256').update(repository).digest('hex').slice(0, 10);
  const all = join(engineersHome, '.cache', 'kelvo-coding');
  await mkdir(all, { recursive: true, mode: 0o700 });
  await chmod(all, 0o700);
  const folder = join(await realpath(all), name);
  const now = new Date();
  // Before they are created, so that they can't be taken for unused ones in between.
  await utimes(folder, now, now).catch(() => undefined);
  const [home, tmp] = [join(folder, 'home'), join(folder, 'tmp')];
  await Promise.all([home, tmp].map((path) => mkdir(path, { recursive: true })));
  // Fails if it is already there.
  await symlink(repository, join(folder, REPOSITORY)).catch(() => undefined);
  void removeUnused(all).catch((error: unknown) =>
    console.error('[coding-agent] unused caches could not be deleted:', errorText(error)),
  );
  return { engineersHome, home, tmp, macSuffix: macSuffix(name) };
}

/** A link to the repository that uses the folders. */
const REPOSITORY = 'repository';
const UNUSED_MS = 30 * 24 * 60 * 60_000;
/** How long another process may take to create them. */
const CREATION_MS = 60_000;
/** There may be hundreds of thousands of files. */
const CHMOD_MS = 10 * 60_000;

async function removeUnused(all: string): Promise<void> {
  const systemTmp = await realpath(tmpdir());
  for (const entry of await readdir(all)) {
    const folder = join(all, entry);
    const [name = ''] = entry.split('.');
    const removed = join(all, `${name}.${randomUUID()}`);
    const keptMs = existsSync(join(folder, REPOSITORY)) ? UNUSED_MS : CREATION_MS;
    try {
      // Without a pause, so that no run can start to use the folder in between.
      if (Date.now() - statSync(folder).mtimeMs < keptMs) continue;
      renameSync(folder, removed);
    } catch {
      // Another process has just removed it.
      continue;
    }
    for (const path of [...macFolders(systemTmp, macSuffix(name)), removed]) {
      const remove = () => rm(path, { recursive: true, force: true });
      await remove().catch(async () => {
        // Some package managers leave folders that can't be written to.
        await runProgram('chmod', ['-R', 'u+rwX', path], { timeoutMs: CHMOD_MS });
        await remove();
      });
    }
  }
}

const macSuffix = (name: string) => `kelvo-coding-${name}`;

/**
 * macOS gives each user three neighbouring folders for temporary files, caches and more, and some
 * programs ask the system for them. A variable leads commands to a folder inside each.
 */
export function macFolders(systemTmp: string, suffix: string): string[] {
  if (!/^\/private\/var\/folders\/[^/]+\/[^/]+\/T$/.test(systemTmp)) return [];
  return ['0', 'C', 'T'].map((name) => join(dirname(systemTmp), name, suffix));
}
