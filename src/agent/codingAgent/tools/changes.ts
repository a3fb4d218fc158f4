import type { Checkout } from '../copy/checkout.ts';
import type { State } from '../copy/state.ts';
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

const START = 'git rev-parse -q --verify HEAD || git hash-object -t tree -w /dev/null';

const DIFF = `git diff-tree -r --no-ext-diff --no-textconv --submodule=short ${DIFF_FORMAT.join(' ')} "$1" "$2"`;

/** For all changes of a run, because they stay in memory until it ends. */
const MAX_BYTES = 128 * 1024 * 1024;

/** Has to be called before any command. */
export async function createChanges({ run, read, maxLines }: ChangesOptions): Promise<Changes> {
  let known = (await run(START)).trim();
  const room = { bytes: MAX_BYTES };
  return {
    async report(onFile) {
      const before = known;
      known = (await read()).id;
      if (known === before) return;
      const reader = createDiffReader(maxLines, room, onFile);
      await run(DIFF, { args: [before, known], onStdout: reader.take });
      reader.finish();
    },
    async absorb() {
      known = (await read()).id;
    },
  };
}
