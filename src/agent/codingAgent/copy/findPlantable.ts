import { isUtf8 } from 'node:buffer';
import { randomUUID } from 'node:crypto';
import { type Dirent, existsSync } from 'node:fs';
import { lstat, readdir, realpath, rename } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';

import { isWithin } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { childEnvironment } from '../../../shared/childEnvironment.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import { runSafeGit } from '../git/safeGit.ts';
import { withPermissions } from './withPermissions.ts';

/** Files and whole folders. On a Mac, they are found in any letter case. */
const OBEYED = [
  '.claude',
  '.codex',
  '.cursor',
  '.gemini',
  '.helix',
  '.idea',
  '.opencode',
  '.vim',
  '.vscode',
  '.windsurf',
  '.zed',
  '.envrc',
  '.mcp.json',
  'AGENTS.md',
  'CLAUDE.md',
  'CLAUDE.local.md',
  'GEMINI.md',
  'opencode.json',
];
/** The engineer's work, which programs keep next to their settings. */
const WORK = /^(\.claude\/worktrees|\.idea\/shelf)\//i;

/** What git itself looks for in any folder. */
const GIT_PARTS = ['.git', 'commondir', 'config.worktree', 'head'];

const NAMES = new Set([...OBEYED, ...GIT_PARTS].map((name) => name.toLowerCase()));

/** Returns whether programs look for files or folders with this name. */
export const isObeyed = (name: string): boolean => NAMES.has(name.toLowerCase());

/**
 * A `hook` is run by the engineer's commits in the worktree. A `repository` file belongs to a repository
 * inside it, and git shows none of these, or only once it is too late.
 */
export type PlantableKind =
  | 'program'
  | 'hook'
  | 'repositoryHook'
  | 'repositoryPointer'
  | 'repositorySettings';

/** Returns all files but hooks that a command could plant, whether or not they are new. */
export async function findPlantable(root: string): Promise<ReadonlyMap<string, PlantableKind>> {
  const found = new Map<string, PlantableKind>();
  const add = (paths: readonly string[], kind: PlantableKind) =>
    paths.forEach((path) => found.set(path, kind));

  for (const path of await findNames(root, [...NAMES])) {
    const name = basename(path).toLowerCase();
    const inSameFolder = (other: string) => join(dirname(path), other);
    if (!GIT_PARTS.includes(name)) {
      const files = await filesBelow(root, path, listAsText);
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
  return found;
}

/** Returns those that git runs when the engineer commits in the worktree. */
export async function findHooks(root: string, folders: readonly string[]): Promise<string[]> {
  const found: string[] = [];
  for (const configured of folders) {
    // Husky's own hooks run those with the same names one folder up.
    const folder = basename(configured) === '_' ? dirname(configured) : configured;
    found.push(...(await linksInPath(root, folder)));
    const real = await realpath(folder).catch(() => root);
    // A link that leads elsewhere is removed itself. Hooks next to everything else can't be told apart.
    if (real === root || !isWithin(root, real)) continue;
    found.push(...(await filesBelow(root, relative(root, real), listAsText)));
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
/** Deeper files can't be opened by their paths, and a command could make the search take hours. */
const MAX_DEPTH = 2_000;
/** More than half a million paths, while only a few files have such names. */
const MAX_FOUND_BYTES = 64 * 1024 * 1024;

/**
 * Searches the whole worktree, which may contain hundreds of thousands of installed files. If a command has
 * left far too many with these names, finds those that are closest to the root.
 */
async function findNames(
  root: string,
  names: readonly string[],
  maxDepth = MAX_DEPTH,
): Promise<string[]> {
  const anyName = names.map((name) => `-iname ${name}`).join(' -o ');
  // The hooks folder contains the notes.
  const search = `. -maxdepth ${maxDepth} -path ./.git/hooks -prune -o ${WITH_PERMISSIONS} -o ( ${anyName} ) -print0`;
  // Comparing names takes a third less time without a language.
  const env = childEnvironment(process.env, { LC_ALL: 'C' });
  const output: Buffer[] = [];
  const onStdout = (bytes: Buffer) => output.push(bytes);
  const limits = { timeoutMs: FIND_MS, maxOutputBytes: MAX_FOUND_BYTES };
  const options = { cwd: root, env, ...limits, onStdout };
  const { reason } = await runProgram('find', search.split(' '), options);
  if (reason === 'output' && maxDepth > 1) {
    return await findNames(root, names, Math.floor(maxDepth / 4));
  }
  if (reason) throw new Error(`The worktree could not be searched (${reason}).`);
  const found = Buffer.concat(output);
  if (!isUtf8(found)) {
    await renameToText(root, found.toString('latin1').split('\0'));
    return await findNames(root, names, maxDepth);
  }
  const paths = found.toString().split('\0').slice(0, -1);
  return paths.map((path) => path.slice('./'.length)).filter((path) => !OWN_SETTINGS.test(path));
}

/**
 * On Linux, names can consist of any bytes, but Node only opens files whose names are text. Renames the
 * other folders on these paths. Each character of a path stands for a byte.
 */
async function renameToText(root: string, paths: readonly string[]): Promise<void> {
  const bytesOf = (path: string) => Buffer.from(path, 'latin1');
  const fromText = (text: string) => Buffer.from(text).toString('latin1');
  const folders = paths.flatMap((path) => {
    const names = path.split('/');
    return names.map((_name, at) => names.slice(0, at + 1).join('/'));
  });
  const toRename = [...new Set(folders)].filter((path) => !isUtf8(bytesOf(basename(path))));
  // The innermost first, because the paths of those inside change with a folder's name.
  for (const path of toRename.toSorted((a, b) => b.length - a.length)) {
    const name = fromText(`${bytesOf(basename(path)).toString()}-${randomUUID().slice(0, 8)}`);
    const [from, to] = [path, join(dirname(path), name)].map((each) => join(fromText(root), each));
    await rename(bytesOf(from ?? ''), bytesOf(to ?? ''));
  }
}

/** Returns the path itself if it isn't a folder. */
export async function filesBelow(
  root: string,
  path: string,
  list: (folder: string) => Promise<Dirent[]> = listFolder,
): Promise<string[]> {
  const folder = join(root, path);
  const found = await lstat(folder).catch(() => undefined);
  if (!found?.isDirectory()) return found ? [path] : [];
  const below = (await withPermissions(folder, () => list(folder))).map(async (entry) => {
    const inside = join(path, entry.name);
    return entry.isDirectory() ? await filesBelow(root, inside, list) : [inside];
  });
  return (await Promise.all(below)).flat();
}

const listFolder = (folder: string) => readdir(folder, { withFileTypes: true });

/** Renames files whose names aren't text, so that they can be opened. */
async function listAsText(folder: string): Promise<Dirent[]> {
  const entries = await listFolder(folder);
  if (!entries.some(({ name }) => name.includes('\u{fffd}'))) return entries;
  await renameToText(folder, await readdir(folder, 'latin1'));
  return await listFolder(folder);
}

/** Returns the hooks' folders from all settings, because each setting applies once a later one is gone. */
export async function hooksFolders(root: string, gitDir: string): Promise<string[]> {
  const list = ['--git-dir', gitDir, 'config', '--type=path', '-z', '--get-all', 'core.hooksPath'];
  const paths = (await runSafeGit(root, list).catch(() => '')).split('\0').filter(Boolean);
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
