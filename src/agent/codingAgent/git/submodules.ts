/** The submodules of the engineer's checkouts. */
import { existsSync } from 'node:fs';
import { readFile, realpath, writeFile } from 'node:fs/promises';
import { join, relative, resolve } from 'node:path';

import { gitFolder } from './gitFolders.ts';
import { runSafeGit } from './safeGit.ts';

/** In a clone that a session's worktree has, this setting names the engineer's own repository. */
export const ORIGINAL = 'kelvo.original';

interface ListedSubmodule {
  readonly name: string;
  readonly path: string;
  readonly commit: string;
}

/** Git refuses such names and paths. */
const LEADS_OUT = /(^|[\\/])\.{0,2}([\\/]|$)/;

const PATHS = ['--get-regexp', String.raw`^submodule\..*\.path$`];

/** Returns the submodules that belong in a checkout, whether or not they are there. */
export async function listSubmodules(root: string): Promise<ListedSubmodule[]> {
  if (!existsSync(join(root, '.gitmodules'))) return [];
  // Fails if it names none.
  const settings = await runSafeGit(root, [
    'config',
    '--file',
    '.gitmodules',
    '-z',
    ...PATHS,
  ]).catch(() => '');
  const names = new Map<string, string>();
  for (const setting of settings.split('\0')) {
    const [, name, path] = /^submodule\.([^]+)\.path\n([^]+)$/.exec(setting) ?? [];
    if (!name || !path || LEADS_OUT.test(name) || LEADS_OUT.test(path)) continue;
    names.set(path, name);
  }
  if (names.size === 0) return [];
  const paths = Array.from(names.keys(), (path) => `:(literal)${path}`);
  const entries = await runSafeGit(root, ['ls-files', '-s', '-z', '--', ...paths]);
  const isInsideAnother = (name: string) =>
    [...names.values()].some((other) => name.startsWith(`${other}/`));
  return entries.split('\0').flatMap((entry) => {
    const [, commit, path = ''] = /^160000 (\S+) 0\t([^]+)$/.exec(entry) ?? [];
    const name = names.get(path);
    return commit && name && !isInsideAnother(name) ? [{ name, path, commit }] : [];
  });
}

/** A repository inside another one. */
export interface Submodule {
  /** Its folder, seen from the outermost checkout. */
  readonly path: string;
  /** Its repository, seen from the outermost one. Both are the same in every checkout. */
  readonly repository: string;
}

/** Returns the submodules that are checked out, each before those inside it. */
export async function findSubmodules(root: string): Promise<Submodule[]> {
  async function look(outer: Submodule): Promise<Submodule[]> {
    const listed = await listSubmodules(join(root, outer.path));
    const found = listed.map(async ({ name, path }) => {
      const inner = {
        path: join(outer.path, path),
        repository: join(outer.repository, 'modules', name),
      };
      const isThere = await leadsTo(join(root, inner.path), join(own, inner.repository));
      return isThere ? [inner, ...(await look(inner))] : [];
    });
    return (await Promise.all(found)).flat();
  }
  const own = await gitFolder(root);
  return await look({ path: '', repository: '' });
}

/**
 * Returns whether this repository is checked out in the folder. Any other one there is none of the
 * agent's business. If the engineer has moved everything, `git worktree repair` leaves out the
 * submodules, and then git fails in the whole worktree.
 */
async function leadsTo(root: string, repository: string): Promise<boolean> {
  const pointer = join(root, '.git');
  if (!(await isInPlace(pointer)) || !existsSync(join(repository, 'HEAD'))) return false;
  const text = await readFile(pointer, 'utf8').catch(() => '');
  const place = resolve(root, /^gitdir: (.+)\n?$/s.exec(text)?.[1] ?? '.git');
  if (existsSync(place)) return (await realpath(place)) === repository;
  await pointTo(root, repository);
  return true;
}

/** Makes a folder the checkout of a repository. */
export const pointTo = (root: string, repository: string): Promise<void> =>
  writeFile(join(root, '.git'), `gitdir: ${relative(root, repository)}\n`);

/** Returns whether the path contains no links, which could lead anywhere. */
export const isInPlace = async (path: string): Promise<boolean> =>
  (await realpath(path).catch(() => undefined)) === path;
