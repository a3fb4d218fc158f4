/** The submodules of the engineer's checkouts. */
import { existsSync } from 'node:fs';
import { realpath, writeFile } from 'node:fs/promises';
import { join, relative } from 'node:path';

import { runSafeGit } from './safeGit.ts';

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

/** Makes a folder the checkout of a repository. */
export const pointTo = (root: string, repository: string): Promise<void> =>
  writeFile(join(root, '.git'), `gitdir: ${relative(root, repository)}\n`);

/** Returns whether the path contains no links, which could lead anywhere. */
export const isInPlace = async (path: string): Promise<boolean> =>
  (await realpath(path).catch(() => undefined)) === path;
