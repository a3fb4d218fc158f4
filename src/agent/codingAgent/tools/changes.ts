import type { Checkout } from '../copy/checkout.ts';
import { ADD_ALL } from './addAll.ts';
import { createDiffReader, DIFF_FORMAT, type FileDiff } from './readDiff.ts';

/** Finds out which files have changed in the run's copy. */
export interface Changes {
  /**
   * Reports each file that has changed since the last call. The first time, everything that isn't
   * committed yet counts as changed.
   */
  report(onFile: (diff: FileDiff) => void): Promise<void>;
  /**
   * Marks everything that has changed as known, or only what has changed in one file. The first time,
   * the same goes for everything that isn't committed yet.
   */
  absorb(path?: string): Promise<void>;
}

const INDEX = '.git/kelvo-changes';

const START = `
rm -f ${INDEX}*
git rev-parse -q --verify HEAD^{tree} || git hash-object -t tree /dev/null
`;

/**
 * Prints the tree of all files that git doesn't ignore. `$1` may name the only file that has changed.
 * Git's own index stays as commands know it. The one for this is kept, because it says which files don't
 * have to be read again. It starts over when git's own has changed, for example because a command has
 * checked out another branch.
 */
const READ_TREE = `
export GIT_INDEX_FILE=${INDEX}
rm -f "$GIT_INDEX_FILE.lock"
if ! cmp -s .git/index "$GIT_INDEX_FILE.from"; then
  set --
  cp -p .git/index "$GIT_INDEX_FILE.from"
  cp -p .git/index "$GIT_INDEX_FILE"
  # Otherwise, git would store all files again that are as old as the index.
  git update-index -q --refresh --force-write-index > /dev/null
fi
if [ $# -gt 0 ]; then
  # Git refuses ignored files, which don't matter here.
  git --literal-pathspecs add -A -- "$1" 2> /dev/null || true
else
  ${ADD_ALL}
fi || exit
git write-tree
`;

const DIFF = `git diff-tree -r --no-ext-diff --no-textconv --submodule=short ${DIFF_FORMAT.join(' ')} "$1" "$2"`;

/** For all changes of a run, because they stay in memory until it ends. */
const MAX_BYTES = 128 * 1024 * 1024;

/** Has to be called before any command. `maxLines` is how many lines of each file are kept. */
export async function createChanges(run: Checkout['run'], maxLines: number): Promise<Changes> {
  let tree = (await run(START)).trim();
  const room = { bytes: MAX_BYTES };
  const readTree = async (args: readonly string[] = []) => (await run(READ_TREE, { args })).trim();
  return {
    async report(onFile) {
      const before = tree;
      tree = await readTree();
      if (tree === before) return;
      const reader = createDiffReader(maxLines, room, onFile);
      await run(DIFF, { args: [before, tree], onStdout: reader.take });
      reader.finish();
    },
    async absorb(path) {
      tree = await readTree(path === undefined ? [] : [path]);
    },
  };
}
