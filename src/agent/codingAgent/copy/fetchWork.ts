/**
 * Brings the run's commits into the engineer's repository. They arrive as a stream, so git outside the
 * sandbox never looks into the copy, and it checks all of them before any becomes part of the
 * repository.
 */
import { mkdtemp, open, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';

import type { Copy } from '../checkout/checkout.ts';
import type { Pair } from './pair.ts';

/** Files that are larger than this together don't belong in a repository. */
const MAX_BYTES = 4 * 1024 ** 3;

/** What git prints for 150,000 to 300,000 files, which is more than anybody adds at a time. */
const MAX_ADDED_BYTES = 20 * 1024 * 1024;

const TOO_LARGE = 'The files are far too large, or far too many.';

/**
 * Fetches commits of the copy. Rejects if git finds anything wrong with them, or if they are far larger
 * than anything that a person would want to have. Nothing is left behind then.
 */
export async function fetchWork(
  { copy, worktree, original, memory }: Pair,
  commits: readonly string[],
): Promise<void> {
  const [objects = ''] = original.objects;
  const last = memory.last.id;
  // Where git itself would put them, and would clean up.
  const place = await mkdtemp(join(objects, 'tmp_objdir-kelvo-'));
  try {
    const received = join(place, 'received');
    await receive(copy, received, [...commits, `^${last}`]);
    const env = {
      GIT_OBJECT_DIRECTORY: place,
      // The path may contain the list's separator.
      GIT_ALTERNATE_OBJECT_DIRECTORIES: JSON.stringify(objects),
      // A few kilobytes can stand for a file of any size, which git would keep in memory. It sends none that
      // is larger than 512 MB in this way.
      GIT_ALLOC_LIMIT: '600m',
    };
    const trees = commits.map((commit) => `${commit}^{tree}`);
    const sizes = await worktree.run(CHECK, { args: [received, last, ...trees], env });
    const bytes = sizes.split('\n').reduce((sum, size) => sum + Number(size), 0);
    if (bytes > MAX_BYTES) throw new Error(TOO_LARGE);
    await keepPacks(place, objects);
  } finally {
    await rm(place, { recursive: true, force: true });
  }
}

/** What the copy has through its alternates is left out, because the engineer has it. */
const SEND = 'git pack-objects -q --revs --thin --local --stdout --delta-base-offset --non-empty';

async function receive(copy: Copy, path: string, revisions: readonly string[]): Promise<void> {
  const file = await open(path, 'wx', 0o600);
  let bytesLeft = MAX_BYTES;
  try {
    await copy.run(SEND, {
      input: `${revisions.join('\n')}\n`,
      async onStdout(bytes) {
        bytesLeft -= bytes.length;
        if (bytesLeft >= 0) await file.writeFile(bytes);
      },
    });
  } finally {
    await file.close();
  }
  if (bytesLeft < 0) throw new Error(TOO_LARGE);
}

/**
 * Prints the sizes of everything that has arrived. Folders can contain each other, so a few kilobytes can
 * stand for any number of files. Git would need minutes to compare them with anything.
 */
const CHECK = `
[ ! -s "$1" ] || git index-pack --stdin --fix-thin --strict < "$1" > /dev/null || exit
last=$2
shift 2
GIT_ALTERNATE_OBJECT_DIRECTORIES= git cat-file --batch-all-objects --unordered --batch-check='%(objectsize)' || exit
listed() { git ls-tree -r -t -z --full-tree "$1" | head -c "$2" | wc -c; }
fits() {
  [ "$(listed "$1" ${MAX_ADDED_BYTES})" -lt ${MAX_ADDED_BYTES} ] && return
  most=$((${MAX_ADDED_BYTES} + $(listed "$last" 1000000000000)))
  [ "$(listed "$1" "$most")" -lt "$most" ]
}
trees=$1
[ $# -eq 1 ] || trees=$(git rev-parse "$@") || exit
checked=
for tree in $trees; do
  [ "$tree" = "$checked" ] || fits "$tree" || { echo '${TOO_LARGE}' >&2; exit 1; }
  checked=$tree
done
`;

/** Without its index, which therefore comes last, git ignores a pack. */
const PARTS = ['.pack', '.rev', '.idx'];

async function keepPacks(place: string, objects: string): Promise<void> {
  const names = await readdir(join(place, 'pack')).catch(() => []);
  for (const part of PARTS) {
    for (const name of names.filter((each) => each.endsWith(part))) {
      await rename(join(place, 'pack', name), join(objects, 'pack', name));
    }
  }
}
