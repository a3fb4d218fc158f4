import { lstat, readdir, realpath, rm } from 'node:fs/promises';
import { dirname, join, relative, resolve, sep } from 'node:path';

import { isWithin } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { runSafeGit } from '../safeGit.ts';
import { withPermissions } from './withPermissions.ts';

/** The names of files that git runs. Other files next to them aren't hooks. */
const HOOK =
  /^(?:(?:pre|post|p4)-[a-z-]+|[a-z-]+-(?:msg|transaction|receive|validate|checkout)|update)$/i;

/**
 * Many repositories keep their hooks in a folder of the worktree that is ignored. A hook that a command
 * puts there appears in no status and no diff, and would run outside the sandbox at the engineer's next
 * commit. Returns a function that removes such hooks, and links that lead to others, and returns their
 * paths in the worktree. It uses the settings as they are now, so commands can't influence it.
 */
export async function guardHooks(root: string): Promise<() => Promise<string[]>> {
  const folders = await hooksFolders(root);
  return () => removeHiddenHooks(root, folders);
}

async function removeHiddenHooks(root: string, folders: readonly string[]): Promise<string[]> {
  const places = folders.flatMap((folder) => [linksInPath(root, folder), hooksIn(root, folder)]);
  const found = [...new Set((await Promise.all(places)).flat())];
  if (found.length === 0) return [];
  const shown = await shownByGit(root, found);
  const hidden = found.filter((path) => !shown.has(path));
  await Promise.all(
    hidden.map((name) => {
      const path = join(root, name);
      return withPermissions(dirname(path), () => rm(path, { recursive: true, force: true }));
    }),
  );
  return hidden;
}

/** Returns the folders from all settings, because each setting applies once a later one is gone. */
async function hooksFolders(root: string): Promise<string[]> {
  const list = ['config', '--type=path', '-z', '--get-all', 'core.hooksPath'];
  // The system's settings also apply to the engineer's commits.
  const env = { GIT_CONFIG_NOSYSTEM: '0' };
  const paths = (await runSafeGit(root, list, { env })).split('\0').filter(Boolean);
  const folders = new Set(paths.map((path) => resolve(root, path)));
  // Commands can't write to the repository's own folder.
  const own = join(root, '.git');
  return [...folders].filter((folder) => isWithin(root, folder) && !isWithin(own, folder));
}

async function linksInPath(root: string, folder: string): Promise<string[]> {
  const names = relative(root, folder).split(sep);
  const way = names.map((_name, at) => names.slice(0, at + 1).join(sep));
  const isLink = await Promise.all(
    way.map((path) =>
      lstat(join(root, path)).then(
        (found) => found.isSymbolicLink(),
        () => false,
      ),
    ),
  );
  return way.filter((_path, at) => isLink[at]);
}

async function hooksIn(root: string, folder: string): Promise<string[]> {
  const real = await realpath(folder).catch(() => undefined);
  // Anything elsewhere belongs to the engineer. A link that leads there is removed separately.
  if (!real || !isWithin(root, real)) return [];
  const names = await withPermissions(real, () => readdir(real)).catch(() => []);
  return names.filter((name) => HOOK.test(name)).map((name) => relative(root, join(real, name)));
}

async function shownByGit(root: string, paths: readonly string[]): Promise<ReadonlySet<string>> {
  const list = ['ls-files', '-v', '-c', '-o', '--exclude-standard', '-z', '--', ...paths];
  const env = { GIT_LITERAL_PATHSPECS: '1' };
  const listing = await runSafeGit(root, list, { env }).catch(() => '');
  // A lower-case letter or an S means that the index tells git not to check the file for changes.
  const shown = listing.split('\0').filter((line) => /^[A-RT-Z?] /.test(line));
  return new Set(shown.map((line) => line.slice(2)));
}
