import { dirname } from 'node:path';

import { onTestFinished } from 'vitest';

import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { openCopy, type RunCopy } from './runCopy.ts';

const REMOVE = 'chmod -R u+rwX "$@"; rm -rf "$@"';

/**
 * Opens the current test's copy of a worktree. It ends with the test, which leaves nothing in the home
 * folder.
 */
export async function openTestCopy(worktree: string, sandbox?: string): Promise<RunCopy> {
  const sandboxExec = sandbox ?? (await makeUnguardedSandbox(newTestFolder()));
  const copy = await openCopy({ worktree, sandboxExec });
  onTestFinished(async () => {
    await copy.close();
    const { folders } = copy.sandbox;
    const all = [folders.copy, folders.home].map(dirname);
    await runProgram('/bin/sh', ['-c', REMOVE, 'sh', ...all], { timeoutMs: 60_000 });
  });
  return copy;
}

/** Runs a command as a run does, and returns what it prints. */
export async function runInCopy(copy: RunCopy, command: string): Promise<string> {
  await copy.takeIn();
  let output = '';
  const take = (bytes: Buffer) => void (output += bytes.toString());
  const streams = { onStdout: take, onStderr: take };
  await copy.sandbox.runCommand(command, { timeoutMs: 60_000, ...streams });
  return output;
}
