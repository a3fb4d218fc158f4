/*
 * Runs the model's shell commands and turns each into a text result and a step in the record. A
 * command first passes a row of checks, for pushes, approval, a stopped session and a guarded
 * sandbox; the first that fails gives a refusal, and nothing runs. Otherwise the sandbox runs it,
 * the model gets the output up to a budget, and a shorter start of it is recorded. Looking for
 * changed files is deferred, so the result doesn't wait for it.
 */
import * as z from 'zod';

import { defineTool } from '../../../core/tools/defineTool.ts';
import type { KelvoTool } from '../../../core/tools/toolTypes.ts';
import { textField } from '../../../shared/input.ts';
import { cutText } from '../../../shared/text.ts';
import { createTextHead } from '../../../shared/textHead.ts';
import type { ToolResult } from '../../../shared/toolResult.ts';
import { NOT_RUN, TIMED_OUT } from '../record/codingStep.ts';
import { atSentenceStart, MACHINE } from '../record/engineerName.ts';
import { pipesTests } from '../record/testOutcome.ts';
import { isSandboxDenial } from '../sandbox/commandOutcome.ts';
import type { RunSandbox } from '../sandbox/runSandbox.ts';
import { approvalReason, isPush } from './commandRules.ts';
import { refusal, type Workbench } from './workbench.ts';

const REFUSED = 126;
const STOPPED = 130;
/**
 * Applies to the record only; what the model reads is limited by `outputBudgetChars`.
 */
const SHOWN_OUTPUT_CHARS = 400;

export function shellTool(bench: Workbench): KelvoTool {
  const { engineer, bashTimeoutMs } = bench;
  return defineTool({
    name: 'mcp__kelvo__bash',
    description: `Runs a shell command in the worktree's root: to explore, install, test and build. The sandbox lets it write only inside the worktree, $TMPDIR and a home folder of its own, hides most of the real one and gives a minimal environment: install dependencies inside the project, never globally. "Operation not permitted" means that it refused. Containers can't be started. A command may take ${Math.round(bashTimeoutMs / 60_000)} minutes; what it leaves running ends with it. Long output is cut, with a count. git push is refused: that is left to ${engineer}. Commands that change a database, publish, or delete outside the worktree need ${engineer}'s approval first.`,
    input: { command: z.string().describe('The shell command to run.') },
    run: (args) => runTool(bench, textField(args, 'command') ?? ''),
  });
}

async function runTool(bench: Workbench, command: string): Promise<ToolResult> {
  const { record, recordChanges, signal, sandbox, queue, engineer } = bench;
  const recordNotRun = (why: string, more = {}) =>
    record({
      type: 'command',
      cmd: command,
      exitCode: REFUSED,
      outputHead: `${NOT_RUN}${why}`,
      ...more,
    });

  // Comes before the approval check, so the engineer isn't asked about a command that is refused
  // anyway.
  if (isPush(command)) {
    recordNotRun('Kelvo never pushes');
    return refusal(
      `Not run: Kelvo never pushes. Leave the commit on this branch: pushing it is left to ${engineer}.`,
    );
  }
  const reason = approvalReason(command);
  if (reason !== undefined) {
    const approved = await bench.approve({ command, reason });
    // Recorded for both answers. A denied command gets no step of type command besides this one.
    record({ type: 'approval', command, approved });
    if (!approved) {
      return refusal(
        `${atSentenceStart(engineer)} denied this command (${reason}). Do not retry it.`,
      );
    }
  }
  // The session can be stopped while the engineer is still deciding, so this is checked after the
  // approval.
  if (signal.aborted) return refusal('The session was stopped; nothing ran.');
  if (!sandbox.isGuarded) {
    recordNotRun('sandbox unavailable', { sandboxDenied: true });
    return refusal(
      `Not run: Kelvo's shell sandbox (sandbox-exec) isn't available on this ${MACHINE}, so shell commands are disabled. Tell ${engineer}.`,
    );
  }

  const isPiped = pipesTests(command);
  // If tests that end with 1 are piped into a command that ends with 0, the exit code is 0, but
  // the trap writes "1 0" to a file, which is recorded as [1, 0]. The record keeps the command
  // without the trap.
  const script = isPiped ? `${KEEP_PIPE_STATUS} ${command}` : command;
  const { exitCode, output } = await runCommand(sandbox, script, bench);
  record({
    type: 'command',
    cmd: command,
    exitCode,
    ...(isPiped && { pipeStatus: await readPipeStatus(sandbox) }),
    outputHead: startOf(output),
    ...(isSandboxDenial(output) && { sandboxDenied: true }),
  });
  queue.defer(() => recordChanges('bash'));
  // A failing command is `ok` too: it did run, and the model reads the exit code in the text.
  return { ok: true, text: `exit ${exitCode}\n${output}` };
}

/** With a pipe, the exit code doesn't say how the tests ended. */
const KEEP_PIPE_STATUS = `trap 'echo "\${PIPESTATUS[@]}" >| "$TMPDIR/pipe-status"' EXIT;`;

/** Returns nothing if the command was killed. */
async function readPipeStatus({ run }: RunSandbox): Promise<number[]> {
  const file = '"$TMPDIR"/pipe-status';
  // A command can have put anything there.
  const read = await run(`[ ! -f ${file} ] || head -c 1000 ${file}; rm -rf ${file}`).catch(
    () => '',
  );
  // Without a file, the text is empty and so is the list.
  return (read.match(/\d+/g) ?? []).map(Number);
}

/** Leaves out an address at the end: cut off, the login in it wouldn't be recognised as one. */
function startOf(output: string): string {
  const start = cutText(output, SHOWN_OUTPUT_CHARS);
  // A cut that ends in "://user:pa" leaves "://". Uncut output stays as it is, and so does an end
  // where a slash or an @ already follows.
  return start === output ? output : start.replace(/:\/\/[^\s/@]*$/, '://');
}

/** Runs a command as the model does, and returns the start of its output. */
export async function runCommand(
  sandbox: RunSandbox,
  command: string,
  limits: Pick<Workbench, 'bashTimeoutMs' | 'outputBudgetChars' | 'signal' | 'engineer'>,
): Promise<{ exitCode: number; output: string }> {
  const { bashTimeoutMs: timeoutMs, outputBudgetChars, signal, engineer } = limits;
  // Standard output and errors feed the same head, so they share one budget.
  const head = createTextHead(outputBudgetChars);
  const { code, reason, stderr } = await sandbox.runCommand(command, {
    timeoutMs,
    signal,
    onStdout: head.source(),
    onStderr: head.source(),
  });
  const output = head.toString();
  if (reason === 'timeout') {
    return { exitCode: TIMED_OUT, output: `${output}\n[timed out after ${timeoutMs}ms]` };
  }
  if (reason === 'aborted') {
    return { exitCode: STOPPED, output: `${output}\n[stopped by ${engineer}]` };
  }
  // A missing exit code counts as a failure.
  return { exitCode: code ?? 1, output: output + stderr };
}
