import { errorText } from '../../../shared/errors.ts';
import type { ToolResult } from '../../../shared/toolResult.ts';
import type { Checkout } from '../checkout/checkout.ts';
import { openCopy, type RunCopy } from '../copy/runCopy.ts';
import type { CodingApproval, CodingQuestion } from '../record/codingRun.ts';
import type { CodingStep, CodingStepEvent, DiffStep } from '../record/codingStep.ts';
import { UNNAMED_ENGINEER } from '../record/engineerName.ts';
import { type Changes, createChanges } from './changes.ts';
import type { FileDiff } from './readDiff.ts';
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
  readonly sandboxExec?: string | undefined;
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

export const AWAY_ANSWER =
  'The engineer is away and did not answer; proceed with your best judgement and state what you assumed.';

/** What the tools of one run share. */
export interface Workbench extends Limits {
  readonly copy: RunCopy;
  /** Runs a script of Kelvo's own in the copy, and returns its output. Rejects with its message. */
  readonly run: Checkout['run'];
  readonly changes: Changes;
  readonly queue: ToolQueue;
  /** The engineer's name in prompts and messages. */
  readonly engineer: string;
  readonly signal: AbortSignal;
  readonly events: readonly CodingStepEvent[];
  record(step: CodingStep): void;
  /** Records each file that has changed since the last call. */
  recordChanges(source: DiffStep['source']): Promise<void>;
  /**
   * Does something with the copy's files when it is its turn, and once `isReady` has resolved. Then the
   * engineer's changes are in, if there are any. The run's go out afterwards.
   */
  useFiles<Result>(work: (isReady: Promise<boolean>) => Promise<Result>): Promise<Result>;
  /** Asks the engineer while other calls may be at work. */
  answer(question: CodingQuestion): Promise<string>;
  /** Asks the engineer for the call whose turn it is. */
  approve(approval: CodingApproval): Promise<boolean>;
  /**
   * Records what the engineer has to know about their work and the run's, and returns it for the agent.
   */
  takeNotes(): string[];
  /** Leaves everything that the run has done in the worktree. */
  dispose(): Promise<void>;
}

type Limits = Required<
  Pick<CodingToolOptions, 'outputBudgetChars' | 'bashTimeoutMs' | 'diffBlockLineBudget'>
>;

/** Rejects if the worktree doesn't exist. */
export async function createWorkbench(options: CodingToolOptions): Promise<Workbench> {
  const { startSeq = 0, onEvent, answer, approve } = options;
  const { outputBudgetChars = 8_000, bashTimeoutMs = 120_000, diffBlockLineBudget = 40 } = options;
  const { engineer = UNNAMED_ENGINEER, signal = new AbortController().signal } = options;
  const copy = await openCopy(options);
  const { run, read } = copy;
  const maxLines = diffBlockLineBudget;
  const changes = await createChanges({ run, read, maxLines }).catch(async (error) => {
    await copy.close();
    throw error;
  });
  const queue = createToolQueue(signal);
  const events: CodingStepEvent[] = [];

  function record(step: CodingStep): void {
    const event = { ...step, seq: startSeq + events.length + 1, at: new Date().toISOString() };
    events.push(event);
    onEvent?.(event);
  }

  /** What comes in isn't the next command's work. */
  async function takeIn(): Promise<boolean> {
    const hasNews = await copy.sync(true);
    if (hasNews) await changes.absorb();
    return hasNews;
  }

  /** The engineer can follow the run's work in their worktree. */
  async function bringOut(): Promise<void> {
    try {
      if (await copy.sync()) await changes.absorb();
    } catch (error) {
      console.error('[coding-agent] work stays in its copy for now:', errorText(error));
    }
  }

  function takeNotes(): string[] {
    const notes = copy.takeNotes();
    for (const text of notes) record({ type: 'message', text, isNote: true });
    return notes;
  }

  return {
    copy,
    run,
    changes,
    queue,
    engineer,
    signal,
    outputBudgetChars,
    bashTimeoutMs,
    diffBlockLineBudget,
    events,
    record,
    recordChanges: (source) =>
      changes.report((diff) => record({ type: 'diff_block', source, ...diffFields(diff) })),
    useFiles: (work) =>
      queue.inTurn(async () => {
        const isReady = takeIn();
        // Whoever waits for it may only do so later.
        isReady.catch(() => undefined);
        try {
          return await work(isReady);
        } finally {
          await isReady.catch(() => undefined);
          queue.defer(bringOut);
        }
      }),
    async answer(question) {
      if (!answer) return AWAY_ANSWER;
      return await answer(question);
    },
    async approve(approval) {
      if (!approve) return false;
      const isApproved = await approve(approval);
      await takeIn();
      return isApproved;
    },
    takeNotes,
    async dispose() {
      await copy.close(queue.settled());
      takeNotes();
    },
  };
}

/** Returns a refusal, which the model reads in place of a result. */
export const refusal = (text: string): ToolResult => ({ ok: false, text });

const LOCKFILE =
  /(?:^|\/)(?:package-lock\.json|npm-shrinkwrap\.json|yarn\.lock|pnpm-lock\.yaml|Cargo\.lock|Gemfile\.lock|poetry\.lock|composer\.lock)$/;

function diffFields({ file, added, deleted, lines, moreLines }: FileDiff) {
  // Nobody reads what a package manager writes.
  if (LOCKFILE.test(file)) return { file, summary: `${file} +${added} −${deleted}` };
  return { file, patch: lines.join('\n'), ...(moreLines > 0 && { truncatedLines: moreLines }) };
}
