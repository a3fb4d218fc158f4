import { isSecretRepoPath } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import type { ToolResult } from '../../../shared/toolResult.ts';
import type { CodingApproval, CodingQuestion } from '../record/codingRun.ts';
import type { CodingStep, CodingStepEvent, DiffStep } from '../record/codingStep.ts';
import { UNNAMED_ENGINEER } from '../record/engineerName.ts';
import { openSandbox, type RunSandbox, type SandboxOptions } from '../sandbox/runSandbox.ts';
import { type Changes, createChanges, type FileDiff } from './changes.ts';
import { createToolQueue, type ToolQueue } from './toolQueue.ts';

export interface CodingToolOptions extends SandboxOptions {
  /** The engineer's name. Undefined if it isn't known. */
  readonly engineer?: string | undefined;
  /** The number of the session's last step. */
  readonly startSeq?: number;
  /** Called for each step as it is recorded. */
  readonly onEvent?: (event: CodingStepEvent) => void;
  /** Ends everything that is running, and lets nothing else start. */
  readonly signal?: AbortSignal;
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
  readonly sandbox: RunSandbox;
  readonly changes: Changes;
  readonly queue: ToolQueue;
  /** The engineer's name in prompts and messages. */
  readonly engineer: string;
  readonly signal: AbortSignal;
  readonly events: readonly CodingStepEvent[];
  record(step: CodingStep): void;
  /** Records what has changed since the last call. */
  recordChanges(source: DiffStep['source']): Promise<void>;
  /** Does something with the worktree's files when it is its turn. */
  useFiles<Result>(work: () => Promise<Result>): Promise<Result>;
  /** Asks the engineer while other calls may be at work. */
  answer(question: CodingQuestion): Promise<string>;
  approve(approval: CodingApproval): Promise<boolean>;
  /** Ends everything that is still running. */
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
  const sandbox = await openSandbox(options);
  const changes = await createChanges(sandbox, diffBlockLineBudget).catch(async (error) => {
    await sandbox.close();
    throw error;
  });
  // While the model thinks about its first step.
  void sandbox.prepareCommands().catch(() => undefined);
  const queue = createToolQueue(signal);
  const events: CodingStepEvent[] = [];

  function record(step: CodingStep): void {
    const event = {
      ...withoutSecret(step),
      seq: startSeq + events.length + 1,
      at: new Date().toISOString(),
    };
    events.push(event);
    onEvent?.(event);
  }

  return {
    sandbox,
    changes,
    queue,
    engineer,
    signal,
    outputBudgetChars,
    bashTimeoutMs,
    diffBlockLineBudget,
    events,
    record,
    async recordChanges(source) {
      const { files, moreFiles } = await changes.report();
      for (const diff of files) record({ type: 'diff_block', source, ...diffFields(diff) });
      const file = `and ${moreFiles} more`;
      if (moreFiles > 0) record({ type: 'diff_block', source, file, patch: '', moreFiles });
    },
    useFiles: (work) =>
      queue.inTurn(async () => {
        try {
          return await work();
        } finally {
          await sandbox.run(END_STEP).catch(() => undefined);
        }
      }),
    answer: answer ?? (() => Promise.resolve(AWAY_ANSWER)),
    approve: approve ?? (() => Promise.resolve(false)),
    async dispose() {
      await queue.settled();
      await sandbox.close();
    },
  };
}

/** What has changed since then is the engineer's work. */
const END_STEP = ': > "$TMPDIR/kelvo-step"';

/** Returns a refusal, which the model reads in place of a result. */
export const refusal = (text: string): ToolResult => ({ ok: false, text });

/** The phone and the log get the steps, and files with passwords are only named there. */
function withoutSecret(step: CodingStep): CodingStep {
  if (step.type !== 'diff_block' || !isSecretRepoPath(step.file)) return step;
  const { type, file, source, created } = step;
  return { type, file, source, ...(created && { created }), patch: '' };
}

const LOCKFILE =
  /(?:^|\/)(?:package-lock\.json|npm-shrinkwrap\.json|yarn\.lock|pnpm-lock\.yaml|Cargo\.lock|Gemfile\.lock|poetry\.lock|composer\.lock)$/;

function diffFields({ file, added, deleted, lines, moreLines }: FileDiff) {
  // Nobody reads what a package manager writes.
  if (LOCKFILE.test(file)) return { file, summary: `${file} +${added} −${deleted}` };
  return { file, patch: lines.join('\n'), ...(moreLines > 0 && { truncatedLines: moreLines }) };
}
