import { existsSync } from 'node:fs';
import { lstat, readdir, realpath } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';

import { isWithin } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { childEnvironment } from '../../../shared/childEnvironment.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import { runSafeGit } from '../safeGit.ts';

/** Files and whole folders. On a Mac, they are found in any letter case. */
const OBEYED = [
  '.claude',
  '.cursor',
  '.idea',
  '.vscode',
  '.zed',
  '.envrc',
  '.mcp.json',
  'CLAUDE.md',
  'CLAUDE.local.md',
];
/** The engineer's work, which programs keep next to their settings. */
const WORK = /^(\.claude\/worktrees|\.idea\/shelf)\//i;

/** What git itself looks for in any folder. */
const GIT_PARTS = ['.git', 'commondir', 'config.worktree', 'head'];

/**
 * A `repository` file belongs to a repository inside the worktree. Git shows none of these, or only once
 * it is too late.
 */
export type PlantableKind =
  | 'program'
  | 'repositoryHook'
  | 'repositoryPointer'
  | 'repositorySettings';

/** Returns all files that a command could plant, whether or not they are new. */
export async function findPlantable(
  root: string,
  gitDir: string,
): Promise<ReadonlyMap<string, PlantableKind>> {
  const found = new Map<string, PlantableKind>();
  const add = (paths: readonly string[], kind: PlantableKind) =>
    paths.forEach((path) => found.set(path, kind));

  for (const path of await findNames(root, [...OBEYED, ...GIT_PARTS])) {
    const name = basename(path).toLowerCase();
    const inSameFolder = (other: string) => join(dirname(path), other);
    if (!GIT_PARTS.includes(name)) {
      const files = await filesBelow(root, path);
      const settings = files.filter((file) => !WORK.test(relative(dirname(path), file)));
      add(settings, 'program');
    } else if (name === 'head') {
      const isRepository = ['objects', 'refs'].every((other) =>
        existsSync(join(root, inSameFolder(other))),
      );
      if (!isRepository) continue;
      add([inSameFolder('config')], 'repositorySettings');
      add(await filesBelow(root, inSameFolder('hooks')), 'repositoryHook');
    } else if (name === 'config.worktree') add([path], 'repositorySettings');
    else add([path], 'repositoryPointer');
  }
  for (const folder of await hooksFolders(root, gitDir)) {
    add(await linksInPath(root, folder), 'program');
    const real = await realpath(folder).catch(() => root);
    // A link that leads elsewhere is removed itself. Hooks next to everything else can't be told apart.
    if (real === root || !isWithin(root, real)) continue;
    add(await filesBelow(root, relative(root, real)), 'program');
  }
  return found;
}

/** Those of the worktree itself, which commands can't change. */
const OWN_SETTINGS = /^\.git(\/[^/]+)?$/;

/**
 * A command may have removed a folder's permissions. Programs would still find files there whose names
 * they know.
 */
const WITH_PERMISSIONS = '( -type d ! -perm -700 -exec chmod u+rwx {} ; -false )';
const FIND_MS = 5 * 60_000;

/** Searches the whole worktree, which may contain hundreds of thousands of installed files. */
async function findNames(root: string, names: readonly string[]): Promise<string[]> {
  const anyName = names.map((name) => `-iname ${name}`).join(' -o ');
  // The hooks folder contains the notes.
  const search = `. -path ./.git/hooks -prune -o ${WITH_PERMISSIONS} -o ( ${anyName} ) -print0`;
  // Comparing names takes a third less time without a language.
  const env = childEnvironment(process.env, { LC_ALL: 'C' });
  const options = { cwd: root, env, timeoutMs: FIND_MS, maxOutputBytes: Infinity };
  const { stdout, reason } = await runProgram('find', search.split(' '), options);
  if (reason) throw new Error(`The worktree could not be searched (${reason}).`);
  const paths = stdout.split('\0').slice(0, -1);
  return paths.map((path) => path.slice('./'.length)).filter((path) => !OWN_SETTINGS.test(path));
}

/** Returns the path itself if it isn't a folder. */
export async function filesBelow(root: string, path: string): Promise<string[]> {
  const folder = join(root, path);
  const found = await lstat(folder).catch(() => undefined);
  if (!found?.isDirectory()) return found ? [path] : [];
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries
    .filter((entry) => !entry.isDirectory())
    .map((entry) => relative(root, join(entry.parentPath, entry.name)));
}

/** Returns the folders from all settings, because each setting applies once a later one is gone. */
async function hooksFolders(root: string, gitDir: string): Promise<string[]> {
  const list = ['--git-dir', gitDir, 'config', '--type=path', '-z', '--get-all', 'core.hooksPath'];
  // The system's settings also apply to the engineer's commits.
  const env = { GIT_CONFIG_NOSYSTEM: '0' };
  const paths = (await runSafeGit(root, list, { env }).catch(() => '')).split('\0').filter(Boolean);
  const folders = new Set(paths.map((path) => resolve(root, path)));
  // Commands can't write to the repository's own folder.
  const own = join(root, '.git');
  return [...folders].filter((folder) => isWithin(root, folder) && !isWithin(own, folder));
}

async function linksInPath(root: string, folder: string): Promise<string[]> {
  const names = relative(root, folder).split(sep);
  const way = names.map((_name, at) => names.slice(0, at + 1).join(sep));
  const found = await Promise.all(
    way.map((path) => lstat(join(root, path)).catch(() => undefined)),
  );
  return way.filter((_path, at) => found[at]?.isSymbolicLink());
}
