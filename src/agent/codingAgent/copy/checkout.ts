import { runProgram } from '../../../shared/runProgram.ts';
import { scriptVariables } from '../git/safeGit.ts';
import type { RunSandbox, ScriptOptions } from '../sandbox/runSandbox.ts';

/** A folder with a repository: the engineer's worktree, or the run's copy of it. */
export interface Checkout {
  /** Runs a shell script there, mostly for its git commands. Rejects with their message. */
  run(script: string, options?: ScriptOptions): Promise<string>;
  /** Where a second index may be kept for a while. */
  readonly spareIndex: string;
}

/** For repositories that are large or on a slow disk. */
const GIT_MS = 15 * 60_000;

/**
 * Returns the engineer's worktree. Git runs there with their rights, so it starts no program that the
 * repository names. The settings are read once, because no command can change them.
 */
export async function engineersCheckout(root: string, spareIndex: string): Promise<Checkout> {
  const variables = await scriptVariables(root);
  return {
    spareIndex,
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
      throw new Error(result.stderr.trim() || `git ended with code ${result.code}`);
    },
  };
}

/** Commands can make git print anything there, without end. */
const MAX_OUTPUT_BYTES = 256 * 1024 * 1024;

/** Returns the run's copy, or a submodule's folder in it. Whatever git starts there is in the sandbox. */
export function copyCheckout(sandbox: RunSandbox, folder = '.'): Checkout {
  return {
    spareIndex: '.git/kelvo-index',
    async run(script, { args = [], ...options } = {}) {
      const output: Buffer[] = [];
      let bytesLeft = MAX_OUTPUT_BYTES;
      const onStdout = (bytes: Buffer) => {
        bytesLeft -= bytes.length;
        if (bytesLeft < 0) throw new Error('Git printed far too much.');
        output.push(bytes);
      };
      const within = `cd "$1" && shift && {\n${script}\n}`;
      const result = await sandbox.run(within, { onStdout, ...options, args: [folder, ...args] });
      if (result.code === 0) return Buffer.concat(output).toString();
      throw new Error(result.stderr.trim() || `git ended with code ${result.code}`);
    },
  };
}
