/**
 * Where files go that are taken out of a worktree. Somebody may still want them: the engineer may have
 * asked for them, or written them. They are kept until the session is deleted.
 */
import { chmod, cp, lstat, mkdir, readdir, readlink, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { compareTexts, logText } from '../../../shared/text.ts';
import { filesBelow, isObeyed } from './findPlantable.ts';
import { withPermissions } from './withPermissions.ts';

/** Next to the worktree. Commands can't write there, and programs that work in the worktree don't look. */
export const movedFolder = (worktree: string): string => `${worktree}.moved`;

/** Ends the name of a folder that nobody has been told about yet. */
const UNTOLD = '.new';

/**
 * Returns a function that moves files of the worktree, all to the same new folder. It rejects if that, or
 * what has to be prepared for it, isn't possible, for example because the disk is full. The file then stays
 * where it is, but no program can read it.
 */
export function createMover(
  root: string,
): (path: string, prepare?: () => Promise<void>) => Promise<void> {
  let folder: Promise<string> | undefined;

  async function move(path: string, mustCopy: boolean): Promise<void> {
    const file = join(root, path);
    folder ??= newFolder(movedFolder(root));
    const target = join(await folder, ...path.split('/').map(unobeyed));
    await mkdir(dirname(target), { recursive: true, mode: 0o700 });
    if (!mustCopy && (await isRenamed(file, target))) return;
    await cp(file, target, { verbatimSymlinks: true });
    await rm(file);
  }

  return async (path, prepare) => {
    const file = join(root, path);
    const inFolder = (work: () => Promise<void>) => withPermissions(dirname(file), work);
    const found = await lstat(file);
    // Commands could still change it under its other name.
    const hasOtherName = found.isFile() && found.nlink > 1;
    try {
      await prepare?.();
      if (found.isFile() && !(found.mode & 0o400)) await chmod(file, 0o600);
      await inFolder(() => move(path, hasOtherName));
    } catch (error) {
      const link = found.isSymbolicLink() ? ` (a link to ${await readlink(file)})` : '';
      // Neither needs any space.
      await inFolder(() => (found.isFile() && !hasOtherName ? chmod(file, 0) : rm(file)));
      throw new Error(`${logText(path + link)}: ${errorText(error)}`, { cause: error });
    }
  };
}

async function newFolder(all: string): Promise<string> {
  await mkdir(all, { recursive: true, mode: 0o700 });
  const numbers = (await readdir(all)).map((name) => Number.parseInt(name, 10)).filter(Boolean);
  const folder = join(all, `${Math.max(0, ...numbers) + 1}${UNTOLD}`);
  await mkdir(folder, { mode: 0o700 });
  return folder;
}

/**
 * Returns a name that no program looks for. Otherwise, whoever opens the folder to see what is there would
 * obey it after all. Different names stay different.
 */
const unobeyed = (name: string) => (isObeyed(name.replace(/^_+/, '')) ? `_${name}` : name);

/** Returns false if the other path is on another disk. */
async function isRenamed(from: string, to: string): Promise<boolean> {
  try {
    await rename(from, to);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    return false;
  }
}

const MAX_NAMES = 20;
const MAX_NAME_CHARS = 200;

/**
 * Returns what the engineer and the agent have to know about files that were moved since the last call.
 * Also works after the program was killed. Never rejects.
 */
export async function takeMovedNote(root: string): Promise<string | undefined> {
  const all = movedFolder(root);
  const untold = (await readdir(all).catch(() => [])).filter((name) => name.endsWith(UNTOLD));
  const notes: string[] = [];
  for (const name of untold) {
    const folder = join(all, basename(name, UNTOLD));
    try {
      await rename(join(all, name), folder);
      const files = await filesBelow(folder, '');
      if (files.length > 0) notes.push(movedNote(folder, files));
    } catch (error) {
      console.error('[coding-agent] moved files could not be listed:', errorText(error));
    }
  }
  return notes.length > 0 ? notes.join('\n') : undefined;
}

function movedNote(folder: string, files: readonly string[]): string {
  // What is deep inside, such as in an installed package, matters least.
  const depth = (path: string) => path.split('/').length;
  const sorted = files.toSorted((a, b) => depth(a) - depth(b) || compareTexts(a, b));
  const names = sorted.slice(0, MAX_NAMES).map((path) => logText(path, MAX_NAME_CHARS));
  const more = files.length > MAX_NAMES ? ` and ${files.length - MAX_NAMES} more` : '';
  return `Git doesn't show these files, but editors, coding agents or git itself would obey them. They have been moved out of the worktree, to ${folder}: ${names.join(', ')}${more}. To use one, move it back, without the "_" before its name.`;
}
