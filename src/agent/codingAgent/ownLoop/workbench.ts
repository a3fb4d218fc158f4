import { realpath } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import type { ToolResult } from '../../../shared/toolResult.ts';
import type { CodingApproval, CodingQuestion } from '../codingRun.ts';
import type { CodingStep, CodingStepEvent, DiffStep } from '../codingStep.ts';
import { NAMELESS } from '../engineerName.ts';
import { type CommandFolders, makeCommandFolders, PREPARE_FOLDERS } from './commandFolders.ts';
import { removeGitLinks } from './gitLinks.ts';
import type { FileDiff } from './readDiff.ts';
import {
  closeRunRepository,
  continueRunRepository,
  createCommitSharer,
  createRunRepository,
  pauseRunRepository,
} from './runRepository.ts';
import { SANDBOX_EXEC, sandboxEnv, sandboxProfile } from './sandbox.ts';
import { createSnapshots, type Snapshots } from './snapshots.ts';
import { createToolQueue, type ToolQueue } from './toolQueue.ts';

export interface CodingToolOptions {
  /** An existing folder. */
  readonly worktree: string;
  /** The engineer's name. Undefined if it isn't known. */
  readonly engineer?: string | undefined;
  /** The number of the session's last step. */
  readonly startSeq?: number;
  /** Called for each step as it is recorded. */
  readonly onEvent?: (event: CodingStepEvent) => void;
  /** Ends everything that is running, and lets nothing else start. */
  readonly signal?: AbortSignal;
  readonly sandboxExec?: string;
  /** Folders that no command may read, such as the program's own data. */
  readonly hidden?: readonly string[];
  readonly shellPath?: string | undefined;
  /** Asks the engineer. If missing, the agent uses its own judgement, and no command is approved. */
  readonly answer?: (question: CodingQuestion) => Promise<string>;
  readonly approve?: (approval: CodingApproval) => Promise<boolean>;
  /** The longest output of a command, in characters. A file may be four times as long. */
  readonly outputBudgetChars?: number;
  readonly bashTimeoutMs?: number;
  /** How many lines of a changed file its step keeps. */
  readonly diffBlockLineBudget?: number;
}

/** The engineer's caches may hold hundreds of thousands of files. */
const PREPARE_MS = 10 * 60_000;

export const AWAY_ANSWER =
  'The engineer is away and did not answer; proceed with your best judgement and state what you assumed.';

/** What the tools of one run share. */
export interface Workbench extends Required<Omit<CodingToolOptions, 'shellPath' | 'engineer'>> {
  /** The engineer's name in prompts and messages. */
  readonly engineer: string;
  readonly shellPath: string | undefined;
  /** The worktree's path without links. */
  readonly root: string;
  readonly profile: string;
  readonly commands: CommandFolders;
  /** Resolves once the commands' folders are ready. */
  readonly isPrepared: Promise<unknown>;
  readonly snapshots: Snapshots;
  readonly queue: ToolQueue;
  readonly events: readonly CodingStepEvent[];
  /** Has to be called after each command. */
  readonly removeGitLinks: () => Promise<string[]>;
  record(step: CodingStep): void;
  /** Records each file that has changed since the last call. */
  recordChanges(source: DiffStep['source']): Promise<void>;
  /** Has to be called after anything that may have committed. */
  readonly shareCommits: () => Promise<void>;
  /** Has to be called before anything that uses the worktree. */
  takeWorktree(): Promise<void>;
  /** Gives the worktree to the engineer if a question is open. */
  lendWorktree(): Promise<void>;
  /** Returns what the agent doesn't know yet about the time in which the engineer had the worktree. */
  takeNotes(): string[];
  /** Leaves the worktree as the engineer knows it, with the run's commits. */
  dispose(): Promise<void>;
}

/** Rejects if the folder doesn't exist. */
export async function createWorkbench(options: CodingToolOptions): Promise<Workbench> {
  const { hidden = [] } = options;
  const root = await realpath(options.worktree).catch(() => {
    throw new Error(`The worktree ${options.worktree} is missing.`);
  });
  const home = await resolveLinks(homedir());
  const { gitCommonDir, borrowed } = await createRunRepository(root);
  const removeLinks = () => removeGitLinks(gitCommonDir ?? join(root, '.git'));
  // A killed program may have left some.
  await removeLinks();
  const commands = await makeCommandFolders(home, borrowed ?? root);
  const signal = options.signal ?? new AbortController().signal;
  const maxLines = options.diffBlockLineBudget ?? 40;
  const snapshots = await createSnapshots({ root, gitCommonDir, maxLines, signal });
  const events: CodingStepEvent[] = [];
  const startSeq = options.startSeq ?? 0;

  function record(step: CodingStep): void {
    const event = { ...step, seq: startSeq + events.length + 1, at: new Date().toISOString() };
    events.push(event);
    options.onEvent?.(event);
  }

  const notes: string[] = [];
  let isTaken = true;
  const giveBack = async (give: typeof closeRunRepository): Promise<void> => {
    try {
      const note = await give(root);
      isTaken = false;
      if (note === undefined) return;
      notes.push(note);
      record({ type: 'message', text: note });
    } catch (error) {
      console.error('[coding-agent] the worktree stays with the session:', errorText(error));
    }
  };
  const takeWorktree = async (): Promise<void> => {
    if (!isTaken) await continueRunRepository(root);
    isTaken = true;
  };
  const queue = createToolQueue(signal);
  let openQuestions = 0;
  const lendWorktree = async (): Promise<void> => {
    if (isTaken && openQuestions > 0) await giveBack(pauseRunRepository);
  };
  const { answer, approve } = options;

  const profile = sandboxProfile({
    worktree: root,
    gitCommonDir,
    borrowed,
    home,
    hidden: await Promise.all(hidden.map(resolveLinks)),
    commands,
    systemTmp: await realpath(tmpdir()),
  });
  const { sandboxExec = SANDBOX_EXEC } = options;
  // Runs while the model thinks about its first step.
  const isPrepared = runProgram(sandboxExec, ['-p', profile, '/bin/bash', '-c', PREPARE_FOLDERS], {
    cwd: root,
    env: sandboxEnv(process.env, undefined, commands),
    timeoutMs: PREPARE_MS,
    signal,
    graceMs: 0,
    endsWithUs: true,
  });

  return {
    onEvent: () => undefined,
    outputBudgetChars: 8_000,
    bashTimeoutMs: 120_000,
    ...options,
    async answer(question) {
      if (!answer) return AWAY_ANSWER;
      openQuestions += 1;
      // Other calls may still be at work.
      const lent = queue.inTurn(lendWorktree);
      try {
        return await answer(question);
      } finally {
        openQuestions -= 1;
        await lent;
      }
    },
    async approve(approval) {
      if (!approve) return false;
      // The call that asks has the worktree to itself.
      await giveBack(pauseRunRepository);
      return await approve(approval);
    },
    engineer: options.engineer ?? NAMELESS,
    sandboxExec,
    hidden,
    shellPath: options.shellPath,
    startSeq,
    signal,
    diffBlockLineBudget: maxLines,
    root,
    profile,
    commands,
    isPrepared,
    snapshots,
    removeGitLinks: removeLinks,
    queue,
    events,
    record,
    recordChanges: (source) =>
      snapshots.reportChanges((diff) =>
        record({ type: 'diff_block', source, ...diffFields(diff) }),
      ),
    shareCommits: createCommitSharer(root),
    takeWorktree,
    lendWorktree,
    takeNotes: () => notes.splice(0),
    async dispose() {
      await isPrepared;
      await snapshots.dispose();
      if (isTaken) await giveBack(pauseRunRepository);
      await giveBack(closeRunRepository);
    },
  };
}

/** Returns the path without links, or unchanged if nothing is there. */
const resolveLinks = (path: string): Promise<string> => realpath(path).catch(() => path);

/** Returns a refusal, which the model reads in place of a result. */
export const refusal = (text: string): ToolResult => ({ ok: false, text });

const LOCKFILE =
  /(?:^|\/)(?:package-lock\.json|npm-shrinkwrap\.json|yarn\.lock|pnpm-lock\.yaml|Cargo\.lock|Gemfile\.lock|poetry\.lock|composer\.lock)$/;

function diffFields({ file, added, deleted, lines, moreLines }: FileDiff) {
  // Nobody reads what a package manager writes.
  if (LOCKFILE.test(file)) return { file, summary: `${file} +${added} −${deleted}` };
  return { file, patch: lines.join('\n'), ...(moreLines > 0 && { truncatedLines: moreLines }) };
}
