import { opendir } from 'node:fs/promises';
import { join } from 'node:path';

import { isShownInTrees } from './shownEntries.ts';

/** A folder may hold a hundred thousand files, and reading its list at once would hold everybody up. */
const ENTRIES_AT_ONCE = 256;

/**
 * The folders below `root` down to a depth, by their paths from there, the shallow ones first. It reads
 * on only as its caller does. A folder that can't be listed shows none.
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
    // What was read until then is shown.
  }
  return names.toSorted();
}
