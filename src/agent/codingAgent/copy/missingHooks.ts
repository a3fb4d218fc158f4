import { existsSync } from 'node:fs';
import { cp, realpath } from 'node:fs/promises';
import { basename, dirname, join, relative } from 'node:path';

import { isWithin, realPathOf } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { errorText } from '../../../shared/errors.ts';
import { runSafeGit } from '../git/safeGit.ts';

/** One of these is there once packages are installed. */
const PACKAGES = ['node_modules', '.pnp.cjs'];

/** Husky's folder for what it installs. Next to it, git may also ignore secrets. */
const INSTALLED = '_';

/**
 * Copies the hooks that husky has installed from the engineer's own checkout, once packages are installed.
 * Without them, the engineer's commits would skip every check. Husky installs them in each checkout, but
 * gives up in the sandbox, where it can't write to git's settings. Never rejects.
 */
export async function addMissingHooks(
  root: string,
  hooksFolders: readonly string[],
  checkout: string,
): Promise<void> {
  try {
    const realRoot = await realpath(root);
    for (const folder of hooksFolders) {
      if (folder === root || !hasPackages(root, folder)) continue;
      const installed = basename(folder) === INSTALLED ? folder : join(folder, INSTALLED);
      const path = `:(literal)${relative(root, installed)}`;
      const list = ['ls-files', '-o', '-i', '--exclude-standard', '-z', '--', path];
      const hooks = (await runSafeGit(checkout, list)).split('\0').filter(Boolean);
      for (const hook of hooks) {
        // A command may have put a link there that leads out of the worktree.
        if ((await realPathOf(join(realRoot, hook))) !== join(realRoot, hook)) continue;
        await cp(join(checkout, hook), join(root, hook), { force: false, verbatimSymlinks: true });
      }
    }
  } catch (error) {
    console.warn('[coding-agent] hooks could not be copied:', errorText(error));
  }
}

function hasPackages(root: string, folder: string): boolean {
  for (let at = folder; isWithin(root, at); at = dirname(at)) {
    if (PACKAGES.some((name) => existsSync(join(at, name)))) return true;
  }
  return false;
}
