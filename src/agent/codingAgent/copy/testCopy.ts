import { onTestFinished } from 'vitest';

import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { openCopy, type RunCopy } from './runCopy.ts';

/** Opens the current test's copy of a worktree. It ends with the test. */
export async function openTestCopy(worktree: string, sandbox?: string): Promise<RunCopy> {
  const sandboxExec = sandbox ?? (await makeUnguardedSandbox(newTestFolder()));
  const copy = await openCopy({ worktree, sandboxExec });
  onTestFinished(() => copy.close());
  return copy;
}

/** Runs a command as a run does, and returns what it prints. */
export async function runInCopy(copy: RunCopy, command: string): Promise<string> {
  await copy.sync(true);
  let output = '';
  const take = (bytes: Buffer) => void (output += bytes.toString());
  const streams = { onStdout: take, onStderr: take };
  await copy.sandbox.runCommand(command, { timeoutMs: 60_000, ...streams });
  return output;
}
