/**
 * Git stores some files only by their hash. A program next to it keeps their content in a folder of its
 * own.
 */
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, open, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';

import type { Copy } from '../checkout/checkout.ts';

/** A command can create any number, and a disk is full soon enough. */
const MAX_FILES = 10_000;
const MAX_BYTES = 16 * 1024 ** 3;

/**
 * Brings the copy's large files to the engineer, so that they can be read in the worktree and uploaded
 * from there.
 */
export async function fetchLargeFiles(copy: Copy, largeFiles: string): Promise<void> {
  const names = (await copy.run(LIST)).match(/^[0-9a-f]{64}$/gm) ?? [];
  if (names.length === 0) return;
  // The program itself uses this folder, and cleans it up.
  const spare = join(largeFiles, 'tmp');
  await mkdir(spare, { recursive: true });
  let bytesLeft = MAX_BYTES;
  for (const name of names) {
    const place = join(largeFiles, 'objects', name.slice(0, 2), name.slice(2, 4), name);
    if (!existsSync(place)) bytesLeft -= await fetchFile(copy, name, { place, spare }, bytesLeft);
  }
}

const LIST = `
[ ! -d "$dir/lfs/objects" ] || find "$dir/lfs/objects" -type f | head -n ${MAX_FILES} | sed 's|.*/||'
`;

/** Returns the file's size. Leaves out a file whose content isn't what its name says. */
async function fetchFile(
  copy: Copy,
  name: string,
  { place, spare }: { place: string; spare: string },
  limit: number,
): Promise<number> {
  await mkdir(dirname(place), { recursive: true });
  const folder = await mkdtemp(join(spare, 'kelvo-'));
  const received = join(folder, name);
  const file = await open(received, 'wx', 0o444);
  const hash = createHash('sha256');
  let bytes = 0;
  try {
    await copy.run('cat "$dir/lfs/objects/$1"', {
      args: [join(name.slice(0, 2), name.slice(2, 4), name)],
      async onStdout(chunk) {
        bytes += chunk.length;
        if (bytes > limit) throw new Error('The large files are far too large.');
        hash.update(chunk);
        await file.writeFile(chunk);
      },
    });
    if (hash.digest('hex') === name) await rename(received, place);
    return bytes;
  } finally {
    await file.close();
    await rm(folder, { recursive: true, force: true });
  }
}
