import type { RunSandbox } from '../sandbox/runSandbox.ts';
import { createDiffReader, DIFF_FORMAT, type FileDiff } from './readDiff.ts';

/** Finds out which files have changed in the worktree. */
export interface Changes {
  /**
   * Reports each file that has changed since the last call. The first time, everything that isn't
   * committed yet counts as changed.
   */
  report(onFile: (diff: FileDiff) => void): Promise<void>;
  /** Marks everything that has changed as known. */
  absorb(): Promise<void>;
}

/**
 * Creates a repository of its own for what the worktree contains, so that the engineer's doesn't grow and
 * their index stays as it is. It has no attributes and settings, which could hide a change.
 */
const START = `
place=$TMPDIR/kelvo-changes
rm -rf "$place" && mkdir -p "$place/objects/info" "$place/refs" || exit
echo 'ref: refs/heads/none' > "$place/HEAD"
[ "$(git rev-parse --show-object-format)" = sha1 ] ||
  printf '[core]\\nrepositoryformatversion = 1\\n[extensions]\\nobjectformat = sha256\\n' > "$place/config"
git rev-parse --path-format=absolute --git-path objects > "$place/objects/info/alternates"
cp -p "$(git rev-parse --git-path index)" "$place/index" 2> /dev/null
git rev-parse -q --verify 'HEAD^{tree}' || GIT_OBJECT_DIRECTORY=$place/objects git mktree < /dev/null
`;

/** Prints the name of all that the worktree contains now, but for what git ignores. */
const STORE = `
export GIT_INDEX_FILE="$TMPDIR/kelvo-changes/index" GIT_OBJECT_DIRECTORY="$TMPDIR/kelvo-changes/objects"
git -c core.looseCompression=0 add -A --ignore-errors 2> "$TMPDIR/kelvo-changes/errors"
git write-tree --missing-ok || { cat "$TMPDIR/kelvo-changes/errors" >&2; exit 1; }
`;

const DIFF = `
export GIT_DIR="$TMPDIR/kelvo-changes" GIT_INDEX_FILE=none GIT_CONFIG_GLOBAL=/dev/null GIT_ATTR_NOSYSTEM=1 GIT_NO_REPLACE_OBJECTS=1
cd "$GIT_DIR" && git -c core.attributesFile=/dev/null diff-tree -r ${DIFF_FORMAT.join(' ')} "$1" "$2"
`;

/** For all changes of a run, because they stay in memory until it ends. */
const MAX_BYTES = 128 * 1024 * 1024;

/** Has to be called before any command. `maxLines` says how many lines of each file are kept. */
export async function createChanges(
  { run }: Pick<RunSandbox, 'run'>,
  maxLines: number,
): Promise<Changes> {
  let known = (await run(START)).trim();
  const room = { bytes: MAX_BYTES };
  const filesNow = async () => (await run(STORE)).trim();
  return {
    async report(onFile) {
      const before = known;
      known = await filesNow();
      if (known === before) return;
      const reader = createDiffReader(maxLines, room, onFile);
      await run(DIFF, { args: [before, known], onStdout: reader.take });
      reader.finish();
    },
    async absorb() {
      known = await filesNow();
    },
  };
}
