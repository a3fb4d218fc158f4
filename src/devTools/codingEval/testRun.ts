import { runSandboxed } from '../../agent/codingAgent/tools/shellTool.ts';
import { createWorkbench } from '../../agent/codingAgent/tools/workbench.ts';

export interface TestRun {
  readonly pass: boolean;
  readonly outputTail: string;
}

const TAIL_CHARS = 1500;

/**
 * Runs a repository's tests in the agent's own sandbox and without the program's keys, because a model
 * may have written them.
 */
export async function runTests(
  worktree: string,
  { command, timeoutMs, sandboxExec }: TestOptions,
  signal?: AbortSignal,
): Promise<TestRun> {
  const bench = await createWorkbench({
    worktree,
    sandboxExec,
    bashTimeoutMs: timeoutMs,
    outputBudgetChars: 4_000_000,
    ...(signal && { signal }),
  });
  try {
    const { exitCode, output } = await runSandboxed(bench, command);
    return { pass: exitCode === 0, outputTail: output.slice(-TAIL_CHARS) };
  } finally {
    await bench.dispose();
  }
}

export interface TestOptions {
  readonly command: string;
  readonly timeoutMs: number;
  readonly sandboxExec: string;
}
