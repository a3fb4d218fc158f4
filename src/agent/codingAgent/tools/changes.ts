import type { Checkout } from '../checkout/checkout.ts';
import type { State } from '../checkout/state.ts';
import { createDiffReader, DIFF_FORMAT, type FileDiff } from './readDiff.ts';

/** Finds out which files have changed in the run's copy. */
export interface Changes {
  /**
   * Reports each file that has changed since the last call. The first time, everything that isn't
   * committed yet counts as changed.
   */
  report(onFile: (diff: FileDiff) => void): Promise<void>;
  /** Marks everything that has changed as known. */
  absorb(): Promise<void>;
}

interface ChangesOptions {
  /** Runs a script in the copy. */
  readonly run: Checkout['run'];
  /** Reads what the copy contains now. */
  readonly read: () => Promise<State>;
  /** How many lines of each file are kept. */
  readonly maxLines: number;
}

const START = 'git rev-parse -q --verify "HEAD^{tree}" || git mktree < /dev/null';

/**
 * Commands can write the copy's attributes and settings, which may hide a change. So git looks at its
 * files from a new repository without any.
 */
const DIFF = `
plain=$dir/kelvo-plain state=\${2%:*}
rm -rf "$plain" && mkdir -p "$plain/objects" "$plain/refs" && cd "$plain" && echo 'ref: refs/heads/none' > HEAD || exit
[ "\${#state}" -eq 40 ] || printf '[core]\\nrepositoryformatversion = 1\\n[extensions]\\nobjectformat = sha256\\n' > config
export GIT_DIR="$plain" GIT_OBJECT_DIRECTORY="$dir/objects" GIT_CONFIG_GLOBAL=/dev/null GIT_ATTR_NOSYSTEM=1
git -c core.attributesFile=/dev/null diff-tree -r ${DIFF_FORMAT.join(' ')} "$1" "$2"
`;

/** For all changes of a run, because they stay in memory until it ends. */
const MAX_BYTES = 128 * 1024 * 1024;

/** Has to be called before any command. */
export async function createChanges({ run, read, maxLines }: ChangesOptions): Promise<Changes> {
  let known = (await run(START)).trim();
  const room = { bytes: MAX_BYTES };
  const filesNow = async () => `${(await read()).id}:files`;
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
