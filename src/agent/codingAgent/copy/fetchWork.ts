/**
 * Brings the run's commits into the engineer's repository. They arrive as a stream, so git outside the
 * sandbox never looks into the copy, and it checks all of them before any becomes part of the
 * repository.
 */
import { mkdtemp, open, rm } from 'node:fs/promises';
import { join } from 'node:path';

import type { Checkout } from './checkout.ts';

/** Files that are larger than this together don't belong in a repository. */
const MAX_BYTES = 4 * 1024 ** 3;

/** What git prints for 150,000 to 300,000 files, which is more than anybody adds at a time. */
const MAX_ADDED_BYTES = 20 * 1024 * 1024;

const TOO_LARGE = 'The files are far too large, or far too many.';

interface Wanted {
  readonly commits: readonly string[];
  /** Further files, which belong to no commit. */
  readonly files?: readonly string[];
}

/**
 * Fetches commits of the copy. Rejects if git finds anything wrong with them, or if they are far larger
 * than anything that a person would want to have. Nothing is left behind then. `last` is what the
 * engineer has already.
 */
export async function fetchWork(
  copy: Checkout,
  worktree: Checkout,
  last: string,
  { commits, files = [] }: Wanted,
): Promise<void> {
  const [objects = '', ...known] = (await worktree.run(LOOK)).trim().split('\n');
  // Where git itself would put them, and would clean up.
  const place = await mkdtemp(join(objects, 'tmp_objdir-kelvo-'));
  try {
    const received = join(place, 'received');
    await receive(copy, received, [...commits, ...files, `^${last}`, ...known]);
    const env = {
      GIT_OBJECT_DIRECTORY: place,
      // The path may contain the list's separator.
      GIT_ALTERNATE_OBJECT_DIRECTORIES: JSON.stringify(objects),
    };
    await worktree.run(CHECK + KEEP, { args: [received, objects, last, ...commits], env });
  } finally {
    await rm(place, { recursive: true, force: true });
  }
}

const LOOK = `
git rev-parse --path-format=absolute --git-path objects
git for-each-ref --format='^%(objectname)' | sort -u
`;

async function receive(copy: Checkout, path: string, revisions: readonly string[]): Promise<void> {
  const file = await open(path, 'wx', 0o600);
  let bytesLeft = MAX_BYTES;
  try {
    await copy.run('git pack-objects -q --revs --thin --stdout --delta-base-offset --non-empty', {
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
 * Folders can contain each other, so a few kilobytes can stand for any number of files. Git would need
 * minutes to compare them with anything.
 */
const CHECK = `
[ ! -s "$1" ] || git index-pack --stdin --fix-thin --strict < "$1" > /dev/null || exit
bytes=$(
  GIT_ALTERNATE_OBJECT_DIRECTORIES= git cat-file --batch-all-objects --unordered --batch-check='%(objectsize)' |
    awk '{ sum += $1 } END { printf "%.0f", sum }'
)
listed() { git ls-tree -r -t -z --full-tree "$1" | head -c "$2" | wc -c; }
fits() {
  [ "$(listed "$1" ${MAX_ADDED_BYTES})" -lt ${MAX_ADDED_BYTES} ] && return
  most=$((${MAX_ADDED_BYTES} + $(listed "$last" 1000000000000)))
  [ "$(listed "$1" "$most")" -lt "$most" ]
}
fail() { echo '${TOO_LARGE}' >&2; exit 1; }
[ "$bytes" -le ${MAX_BYTES} ] || fail
objects=$2
last=$3
shift 3
for commit; do fits "$commit" || fail; done
`;

/** Without its index, which therefore comes last, git ignores a pack. */
const KEEP = `
for kind in pack rev idx; do
  for file in "$GIT_OBJECT_DIRECTORY"/pack/*."$kind"; do
    [ ! -e "$file" ] || mv -f "$file" "$objects/pack/" || exit
  done
done
`;
