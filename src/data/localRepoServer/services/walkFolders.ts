import { opendir } from 'node:fs/promises';
import { join } from 'node:path';

import { isShownInTrees } from './shownEntries.ts';

/**
 * A folder may contain a hundred thousand files, and reading the whole list in one go would block
 * everything else.
 */
const ENTRIES_AT_ONCE = 256;

/**
 * Yields the folders below `root` down to a certain depth, as relative paths, shallow ones first. Reads
 * only as far as the caller continues. A folder that can't be listed has no children.
 */
export async function* walkFolders(
  root: string,
  depth: number,
): AsyncGenerator<string, void, void> {
  let level = ['.'];
  yield '.';
  for (let deeper = 0; deeper < depth && level.length > 0; deeper += 1) {
    const next: string[] = [];
    for (const folder of level) {
      for (const name of await foldersIn(join(root, folder))) {
        const path = join(folder, name);
        next.push(path);
        yield path;
      }
    }
    level = next;
  }
}

async function foldersIn(folder: string): Promise<string[]> {
  const names: string[] = [];
  try {
    for await (const entry of await opendir(folder, { bufferSize: ENTRIES_AT_ONCE })) {
      if (entry.isDirectory() && isShownInTrees(entry.name)) names.push(entry.name);
    }
  } catch {
    // What has been read so far is still returned.
  }
  return names.toSorted();
}
