/** Repositories that borrow the engineer's commits, so that they take neither time nor space. */
import { cp, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { quotedSetting } from '../git/gitSetting.ts';
import { runSafeGit } from '../git/safeGit.ts';
import type { Refs } from './fetchCommits.ts';

/**
 * Creates a repository that has these branches and settings, but no checkout. `common` is where the
 * engineer's keeps its objects.
 */
export async function createBorrower(
  folder: string,
  common: string,
  refs: Refs,
  settings: readonly string[],
): Promise<void> {
  const extensions = await readExtensions(join(common, 'config'));
  await mkdir(join(folder, 'objects', 'info'), { recursive: true, mode: 0o700 });
  // Commands can't create submodules there. If they could create the folder, git would be left with half.
  for (const name of ['refs', 'modules']) await mkdir(join(folder, name));
  await copyState(common, folder, ['info', 'shallow']);
  const config = [
    '[core]',
    'repositoryformatversion = 1',
    'bare = false',
    `hooksPath = ${quotedSetting(join(common, 'hooks'))}`,
    '[extensions]',
    ...extensions.split('\n').map((line) => line.replace(/^extensions\.(\S+) /, '$1 = ')),
    ...settings,
  ];
  await Promise.all([
    borrowFrom(common, folder),
    writeFile(join(folder, 'packed-refs'), listOf(refs)),
    writeFile(join(folder, 'config'), config.join('\n')),
  ]);
}

export const borrowFrom = (common: string, folder: string): Promise<void> =>
  writeFile(join(folder, 'objects', 'info', 'alternates'), `${join(common, 'objects')}\n`);

async function readExtensions(config: string): Promise<string> {
  // Most repositories have none.
  if (!/extensions/i.test(await readFile(config, 'utf8').catch(() => ''))) return '';
  const list = ['config', '--file', config, '--get-regexp', EXTENSIONS];
  return await runSafeGit('/', list).catch(() => '');
}

/** How objects are named and found. The other extensions say how branches and settings are stored. */
const EXTENSIONS = '^extensions\\.(objectformat|partialclone)$';

export const listOf = (refs: Refs): string =>
  Array.from(refs, ([ref, commit]) => `${commit} ${ref}\n`).join('');

export async function copyState(from: string, to: string, names: readonly string[]): Promise<void> {
  for (const name of names) {
    await cp(join(from, name), join(to, name), { recursive: true, force: false }).catch((error) => {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    });
  }
}
