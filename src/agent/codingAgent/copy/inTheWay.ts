import { lstat, readdir } from 'node:fs/promises';

import type { FileChange } from './compareStates.ts';
import { pathIn, plainPath } from './quotedPath.ts';

/**
 * Returns the first file or link of the engineer's that these changes would replace, if there is one. Git
 * ignores it, so it would be lost without a word.
 */
export async function findInTheWay(
  root: string,
  changes: readonly FileChange[],
): Promise<string | undefined> {
  const added: string[] = [];
  const known = new Set<string>();
  for (const { kind, path } of changes) {
    // A file in place of a submodule is new there.
    if (kind === 'A' || kind === 'T') added.push(plainPath(path));
    if (kind !== 'A') known.add(plainPath(path));
  }
  const kinds = new Map<string, 'free' | 'folder' | 'taken'>();
  const lowerCase = new Map(Array.from(known, (path) => [path.toLowerCase(), path]));
  /** On most Macs, a file that is renamed only by letter case is already there under its new name. */
  const isRenamed = async (path: string): Promise<boolean> => {
    const old = lowerCase.get(path.toLowerCase());
    return old !== undefined && (await isSameFile(pathIn(root, old), pathIn(root, path)));
  };
  for (const path of added) {
    const parts = path.split('/');
    for (let length = 1; length <= parts.length; length += 1) {
      const part = parts.slice(0, length).join('/');
      const kind = kinds.get(part) ?? (await kindOf(pathIn(root, part)));
      kinds.set(part, kind);
      const isReplaced = known.has(part) || (kind === 'taken' && (await isRenamed(part)));
      if (kind === 'free' || (kind === 'taken' && isReplaced)) break;
      // What was a submodule, or becomes a file.
      const mustBeEmpty = kind === 'folder' && (isReplaced || length === parts.length);
      if (kind === 'taken' || (mustBeEmpty && (await holdsOthers(root, part, known)))) {
        return Buffer.from(part, 'latin1').toString();
      }
    }
  }
  return undefined;
}

async function isSameFile(one: Buffer, other: Buffer): Promise<boolean> {
  const [a, b] = await Promise.all([one, other].map((path) => lstat(path).catch(() => undefined)));
  return a !== undefined && a.ino === b?.ino && a.dev === b.dev;
}

async function kindOf(path: Buffer): Promise<'free' | 'folder' | 'taken'> {
  const found = await lstat(path).catch(() => undefined);
  if (!found) return 'free';
  return found.isDirectory() ? 'folder' : 'taken';
}

/** Returns whether the folder contains anything besides these files. */
async function holdsOthers(
  root: string,
  folder: string,
  known: ReadonlySet<string>,
): Promise<boolean> {
  const options = { withFileTypes: true, encoding: 'buffer' } as const;
  for (const entry of await readdir(pathIn(root, folder), options)) {
    const path = `${folder}/${entry.name.toString('latin1')}`;
    const isOther = entry.isDirectory() ? await holdsOthers(root, path, known) : !known.has(path);
    if (isOther) return true;
  }
  return false;
}
