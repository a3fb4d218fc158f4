import { openCopy } from '../../agent/codingAgent/copy/runCopy.ts';
import { UNNAMED_ENGINEER } from '../../agent/codingAgent/record/engineerName.ts';
import { runCommand } from '../../agent/codingAgent/tools/shellTool.ts';

export interface TestRun {
  readonly pass: boolean;
  readonly outputTail: string;
}

const TAIL_CHARS = 1500;

/**
 * Runs a repository's tests in the agent's own copy and sandbox, because a model may have written them.
 * The packages that it installed are there too. The copy is deleted afterwards, with what the tests have
 * written.
 */
export async function runTests(
  worktree: string,
  { command, timeoutMs, sandboxExec }: TestOptions,
  signal = new AbortController().signal,
): Promise<TestRun> {
  const copy = await openCopy({ worktree, sandboxExec });
  try {
    const { exitCode, output } = await runCommand(copy.sandbox, command, {
      bashTimeoutMs: timeoutMs,
      outputBudgetChars: 4_000_000,
      engineer: UNNAMED_ENGINEER,
      signal,
    });
    return { pass: exitCode === 0, outputTail: output.slice(-TAIL_CHARS) };
  } finally {
    await copy.discard();
  }
}

export interface TestOptions {
  readonly command: string;
  readonly timeoutMs: number;
  readonly sandboxExec: string;
}
