import { existsSync } from 'node:fs';

import * as z from 'zod';

import { defineTool } from '../../../core/tools/defineTool.ts';
import type { KelvoTool } from '../../../core/tools/toolTypes.ts';
import { textField } from '../../../shared/input.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import { cutText } from '../../../shared/text.ts';
import { createTextHead } from '../../../shared/textHead.ts';
import type { ToolResult } from '../../../shared/toolResult.ts';
import { atSentenceStart, MACHINE } from '../record/engineerName.ts';
import { isSandboxDenial, sandboxEnv } from '../sandbox/sandbox.ts';
import { approvalReason, GIT_ENV, isPush } from './commandRules.ts';
import { refusal, type Workbench } from './workbench.ts';

const NOT_RUN = 126;
const TIMED_OUT = 124;
const STOPPED = 130;
const SHOWN_OUTPUT_CHARS = 400;

/** `git remote -v` shows the token that many remote addresses contain. */
const URL_LOGIN = /(?<=\bhttps?:\/\/)[^\s/@]+@/gi;

export function shellTool(bench: Workbench): KelvoTool {
  const { engineer } = bench;
  return defineTool({
    name: 'mcp__kelvo__bash',
    description: `Runs a shell command in the worktree's root: to explore, install, test and build. The sandbox lets it write only inside the worktree, $TMPDIR and a home folder of its own, hides most of the real one and gives a minimal environment: install dependencies inside the project, never globally. "Operation not permitted" means that it refused. Containers can't be started. What a command leaves running ends with it. New editor and agent settings that git ignores are moved away at the end. Long output is cut, with a count. git push is refused: that is left to ${engineer}. Commands that change a database, publish, or delete outside the worktree need ${engineer}'s approval first.`,
    input: { command: z.string().describe('The shell command to run.') },
    run: (args) => runCommand(bench, textField(args, 'command') ?? ''),
  });
}

async function runCommand(bench: Workbench, command: string): Promise<ToolResult> {
  const { record, signal, sandboxExec, engineer } = bench;
  const recordNotRun = (why: string, more = {}) =>
    record({
      type: 'command',
      cmd: command,
      exitCode: NOT_RUN,
      outputHead: `not run: ${why}`,
      ...more,
    });

  if (isPush(command)) {
    recordNotRun('Kelvo never pushes');
    return refusal(
      `Not run: Kelvo never pushes. Leave the commit on this branch: pushing it is left to ${engineer}.`,
    );
  }
  const reason = approvalReason(command);
  if (reason !== undefined) {
    const approved = await bench.approve({ command, reason });
    record({ type: 'approval', command, approved });
    if (!approved) {
      return refusal(
        `${atSentenceStart(engineer)} denied this command (${reason}). Do not retry it.`,
      );
    }
    await bench.held.take();
    // The command may have been meant for what has just been taken back.
    const undone = bench.held.takeUndone();
    if (undone.length > 0) {
      recordNotRun('the worktree has changed');
      return refusal(`Not run: ${undone.join('\n')}`);
    }
  }
  if (signal.aborted) return refusal('The session was stopped; nothing ran.');
  if (!existsSync(sandboxExec)) {
    recordNotRun('sandbox unavailable', { sandboxDenied: true });
    return refusal(
      `Not run: Kelvo's shell sandbox (sandbox-exec) isn't available on this ${MACHINE}, so shell commands are disabled. Tell ${engineer}.`,
    );
  }

  await bench.snapshots.begin();
  const { exitCode, output } = await runSandboxed(bench, command);
  record({
    type: 'command',
    cmd: command,
    exitCode,
    outputHead: cutText(output, SHOWN_OUTPUT_CHARS),
    ...(isSandboxDenial(output) && { sandboxDenied: true }),
  });
  const note = await bench.settingsNote(command.split(/[\s"'`=<>;|&()]+/));
  bench.queue.defer(bench.removePlantedHooks);
  bench.queue.defer(() => bench.recordChanges('bash'));
  bench.queue.defer(bench.shareCommits);
  return { ok: true, text: `exit ${exitCode}\n${output}${note}` };
}

/** Runs a command in the sandbox, without the program's keys. */
export async function runSandboxed(
  bench: Workbench,
  command: string,
): Promise<{ exitCode: number; output: string }> {
  const { root, profile, sandboxExec, shellPath, signal, bashTimeoutMs, outputBudgetChars } = bench;
  await bench.isPrepared;
  const head = createTextHead(outputBudgetChars);
  const { code, reason, stderr } = await runProgram(
    sandboxExec,
    ['-p', profile, '/bin/bash', '-c', command],
    {
      cwd: root,
      env: { ...sandboxEnv(process.env, shellPath, bench.commands), ...GIT_ENV },
      timeoutMs: bashTimeoutMs,
      signal,
      graceMs: 0,
      endsWithUs: true,
      maxOutputBytes: Infinity,
      onStdout: head.source(),
      onStderr: head.source(),
    },
  );
  const links = await bench.removeGitLinks();
  const refused = links.map((path) => `${path}: Operation not permitted\n`);
  const output = [head.toString().replace(URL_LOGIN, ''), ...refused].join('');
  if (reason === 'timeout') {
    return { exitCode: TIMED_OUT, output: `${output}\n[timed out after ${bashTimeoutMs}ms]` };
  }
  if (reason === 'aborted') {
    return { exitCode: STOPPED, output: `${output}\n[stopped by ${bench.engineer}]` };
  }
  return { exitCode: code ?? 1, output: output + stderr };
}
