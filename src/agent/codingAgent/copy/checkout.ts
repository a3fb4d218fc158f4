import { existsSync } from 'node:fs';
import { join } from 'node:path';

import { runProgram } from '../../../shared/runProgram.ts';
import { scriptSettings } from '../git/safeGit.ts';
import type { RunSandbox, ScriptOptions } from '../sandbox/runSandbox.ts';

/** A folder with a repository: the engineer's worktree, or the run's copy of it. */
export interface Checkout {
  /** Runs a shell script there, mostly for its git commands. Rejects with their message. */
  run(script: string, options?: ScriptOptions): Promise<string>;
  /** Where a second index may be kept for a while. */
  readonly spareIndex: string;
  /** The names of the engineer's filters, other than the one for large files. */
  readonly filters: readonly string[];
  /** Whether it is the copy, where filters may run and nothing belongs to the engineer alone. */
  readonly isCopy: boolean;
}

/** For repositories that are large or on a slow disk. */
const GIT_MS = 15 * 60_000;

/**
 * Returns the engineer's worktree. Git runs there with their rights, so it starts no program that the
 * repository names. The settings are read once, because no command can change them.
 */
export async function engineersCheckout(root: string, spareIndex: string): Promise<Checkout> {
  const { variables, filters } = await scriptSettings(root);
  return {
    spareIndex,
    filters,
    isCopy: false,
    async run(script, { args = [], env, input, onStdout, timeoutMs = GIT_MS, signal } = {}) {
      const result = await runProgram('/bin/sh', ['-c', script, 'sh', ...args], {
        cwd: root,
        env: { ...variables, ...env },
        input,
        onStdout: onStdout && ((bytes) => void onStdout(bytes)),
        timeoutMs,
        signal,
        maxOutputBytes: Infinity,
      });
      if (result.code === 0 && !result.reason) return result.stdout;
      if (!existsSync(root)) throw new Error(`The worktree ${root} is missing.`);
      throw new Error(result.stderr.trim() || `git ended with code ${result.code}`);
    },
  };
}

/** Commands can make git print anything there, without end. */
const MAX_OUTPUT_BYTES = 256 * 1024 * 1024;

/** A repository inside another one. */
export interface Submodule {
  /** Its folder, seen from the outermost checkout. */
  readonly path: string;
  /** Its repository, seen from the outermost one. Both are the same in every checkout. */
  readonly repository: string;
}

export const OUTERMOST: Submodule = { path: '', repository: '' };

/**
 * Returns the run's copy, or a submodule's folder in it. Whatever git starts there is in the sandbox.
 * Scripts find the repository in `$dir`, and fail if a command has put something else in the folder's
 * place.
 */
export function copyCheckout(
  sandbox: RunSandbox,
  { path, repository }: Submodule = OUTERMOST,
  filters: readonly string[] = [],
): Checkout {
  const root = join(sandbox.folders.copy, path);
  const dir = join(sandbox.folders.copy, '.git', repository);
  return {
    spareIndex: join(dir, 'kelvo-index'),
    filters,
    isCopy: true,
    async run(script, { args = [], env, ...options } = {}) {
      const output: Buffer[] = [];
      let bytesLeft = MAX_OUTPUT_BYTES;
      const onStdout = (bytes: Buffer) => {
        bytesLeft -= bytes.length;
        if (bytesLeft < 0) throw new Error('Git printed far too much.');
        output.push(bytes);
      };
      const within = `cd "$1" && [ "$(pwd -P)" = "$1" ] && dir=$2 && shift 2 && {\n${script}\n}`;
      const result = await sandbox.run(within, {
        onStdout,
        ...options,
        args: [root, dir, ...args],
        env: { ...env, ...(repository && { GIT_DIR: dir, GIT_WORK_TREE: root }) },
      });
      if (result.code === 0) return Buffer.concat(output).toString();
      throw new Error(result.stderr.trim() || `git ended with code ${result.code}`);
    },
  };
}
