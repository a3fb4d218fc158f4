/** Where a checkout's repository is. Found without starting git, which takes a hundred times as long. */
import { existsSync } from 'node:fs';
import { lstat, readFile, realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';

/**
 * Returns git's own folder for a checkout, with its index. Rejects if nothing leads to one: git would
 * then take the checkout's own files for a repository if they look like it, and they may be anybody's.
 */
export async function gitFolder(root: string): Promise<string> {
  const pointer = join(root, '.git');
  const isFile = (await lstat(pointer).catch(() => undefined))?.isFile();
  const [, place] =
    /^gitdir: ([^]+?)\n*$/.exec(isFile ? await readFile(pointer, 'utf8') : '') ?? [];
  const folder = place ? resolve(root, place) : pointer;
  if (!existsSync(join(folder, 'HEAD'))) throw new Error(`There is no git repository in ${root}.`);
  return await realpath(folder);
}

/** Returns the folder that all checkouts of a repository share, with its commits and settings. */
export const commonFolder = async (root: string): Promise<string> =>
  await sharedWith(await gitFolder(root));

/** The same for git's own folder of one of them. */
export async function sharedWith(own: string): Promise<string> {
  const shared = await readFile(join(own, 'commondir'), 'utf8').catch(() => '.');
  return await realpath(resolve(own, shared.replace(/\n$/, '')));
}
