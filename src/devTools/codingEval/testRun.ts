/*
 * Runs a test command in a sandbox opened for one worktree and reduces the outcome to pass or fail
 * plus the end of the output.
 */
import { UNNAMED_ENGINEER } from '../../agent/codingAgent/record/engineerName.ts';
import { openSandbox } from '../../agent/codingAgent/sandbox/runSandbox.ts';
import { runCommand } from '../../agent/codingAgent/tools/shellTool.ts';

export interface TestRun {
  readonly pass: boolean;
  readonly outputTail: string;
}

const TAIL_CHARS = 1500;

/** Runs a repository's tests in the agent's sandbox, because a model may have written them. */
export async function runTests(
  worktree: string,
  { command, timeoutMs, sandboxExec }: TestOptions,
  signal = new AbortController().signal,
): Promise<TestRun> {
  const sandbox = await openSandbox({ worktree, sandboxExec });
  try {
    const { exitCode, output } = await runCommand(sandbox, command, {
      bashTimeoutMs: timeoutMs,
      outputBudgetChars: 4_000_000,
      engineer: UNNAMED_ENGINEER,
      signal,
    });
    // Only exit code 0 passes. The negative slice keeps the last 1,500 characters, or the whole
    // output if it is shorter.
    return { pass: exitCode === 0, outputTail: output.slice(-TAIL_CHARS) };
  } finally {
    // Closes the sandbox even if the command throws; the result is already computed by then.
    await sandbox.close();
  }
}

export interface TestOptions {
  readonly command: string;
  readonly timeoutMs: number;
  readonly sandboxExec: string;
}
