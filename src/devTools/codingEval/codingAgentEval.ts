import { realpath, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';

import { runSafeGit } from '../../agent/codingAgent/git/safeGit.ts';
import { requestFor } from '../../agent/codingAgent/record/codingRun.ts';
import type { CodingStepEvent } from '../../agent/codingAgent/record/codingStep.ts';
import { renderSteps } from '../../agent/codingAgent/record/stepText.ts';
import { codingUserPrompt } from '../../agent/codingAgent/run/codingPrompts.ts';
import {
  CostCapExceededError,
  createCostCappedClient,
} from '../../agent/codingAgent/run/costCap.ts';
import { startCodingRun } from '../../agent/codingAgent/run/run.ts';
import { createInWorktree } from '../../agent/codingAgent/sandbox/inWorktree.ts';
import { AWAY_ANSWER } from '../../agent/codingAgent/tools/workbench.ts';
import type { GoogleModelsClient } from '../../core/providers/google/client.ts';
import type { KelvoTool } from '../../core/tools/toolTypes.ts';
import { withCleanUp } from '../toolkit/commandLine.ts';
import { runTests, type TestOptions, type TestRun } from './testRun.ts';
import { type FactScore, scoreFacts, type TicketCheck } from './ticketChecks.ts';

export type PromptVariant = 'base' | 'ask-early';

const ASK_EARLY_LINE =
  "If a fact you need isn't in the ticket and doesn't turn up in a few targeted lookups, ask the engineer rather than keep searching.";

export interface TicketResult {
  readonly key: string;
  readonly model: string;
  readonly worktree: string;
  readonly branch: string;
  readonly userPrompt: string;
  /** Why the agent stopped before it was finished. */
  readonly error?: string;
  readonly capHit?: 'run' | 'total';
  readonly modelCalls: number;
  readonly tokens: { readonly input: number; readonly output: number };
  readonly costUsd: number;
  readonly durationMs: number;
  readonly testsPass: boolean;
  readonly testOutputTail: string;
  readonly facts: FactScore;
  readonly factsPass: boolean;
  readonly questions: readonly string[];
  readonly lookups: readonly {
    readonly tool: string;
    readonly query: string;
    readonly ok: boolean;
  }[];
  readonly promptVariant: PromptVariant;
  /** Null if the agent asked nothing. */
  readonly lookupsBeforeFirstQuestion: number | null;
  readonly approvals: readonly { readonly command: string; readonly approved: boolean }[];
  readonly commits: number;
  readonly diffBlocks: number;
  readonly commands: number;
  readonly finalText: string;
  readonly phoneView: string;
  readonly events: readonly CodingStepEvent[];
}

interface TicketOptions {
  readonly check: TicketCheck;
  readonly repoPath: string;
  /** The folder for the worktrees, which are kept for inspection. */
  readonly scratchDir: string;
  readonly model: string;
  /** Enforces the budget for all tickets together. */
  readonly client: GoogleModelsClient;
  /** Runs the work with lookup tools that no other run shares. */
  readonly withContextTools: <Result>(
    work: (tools: readonly KelvoTool[]) => Promise<Result>,
  ) => Promise<Result>;
  readonly perRunCapUsd: number;
  readonly maxTurns: number;
  readonly hardTimeoutMs: number;
  readonly promptVariant: PromptVariant;
  readonly tests: TestOptions;
}

/** Has the agent work on one ticket in a separate branch, then checks the result. */
export async function runTicket(options: TicketOptions): Promise<TicketResult> {
  const { check, model, promptVariant, maxTurns, hardTimeoutMs, tests } = options;
  const startedAt = Date.now();
  const { key } = check;
  const { branch, worktree } = await addWorktree(options, key);
  const base = (await runSafeGit(worktree, ['rev-parse', 'HEAD'])).trim();

  const capped = createCostCappedClient(options.client, {
    perRunCapUsd: options.perRunCapUsd,
    totalCapUsd: Infinity,
    ledger: { spentUsd: 0 },
  });
  let refusal: CostCapExceededError | undefined;
  const client: GoogleModelsClient = {
    models: {
      async generateContent(request) {
        try {
          return await capped.client.models.generateContent(request);
        } catch (error) {
          if (error instanceof CostCapExceededError) refusal = error;
          throw error;
        }
      },
    },
  };
  const extraLine = promptVariant === 'ask-early' ? ASK_EARLY_LINE : undefined;
  const request = { request: requestFor(key), ticketKey: key };
  const { message, detail, events } = await options.withContextTools(
    (contextTools) =>
      startCodingRun({
        ...request,
        worktree,
        scratch: false,
        startSeq: 0,
        client,
        model,
        contextTools,
        extraLine,
        maxTurns,
        hardTimeoutMs,
        // The client enforces the caps.
        capUsd: Infinity,
        sandboxExec: tests.sandboxExec,
        onEvent: () => undefined,
        onTurn: () => Promise.resolve(),
        ask: () => Promise.resolve(check.zarnAnswer ?? AWAY_ANSWER),
        approve: () => Promise.resolve(false),
        takeInput: () => [],
      }).done,
  );
  const tested = await runTests(worktree, tests);
  const facts = await scoreFacts(createInWorktree(tests), worktree, check);
  const commits = await runSafeGit(options.repoPath, ['rev-list', '--count', `${base}..${branch}`]);
  const error = refusal?.message ?? detail;
  const firstQuestion = events.findIndex(({ type }) => type === 'question');
  const lookups = stepsOf(events, 'lookup');
  return {
    key,
    model,
    worktree,
    branch,
    userPrompt: codingUserPrompt(request),
    ...(error !== undefined && { error }),
    ...(refusal && { capHit: refusal.scope }),
    modelCalls: capped.calls(),
    tokens: capped.tokens(),
    costUsd: capped.spentUsd(),
    durationMs: Date.now() - startedAt,
    testsPass: tested.pass,
    testOutputTail: tested.outputTail,
    facts,
    factsPass: [facts.contains, facts.absent].every((all) => Object.values(all).every(Boolean)),
    questions: stepsOf(events, 'question').map(({ question }) => question),
    lookups: lookups.map(({ tool, query, ok }) => ({ tool, query, ok })),
    promptVariant,
    lookupsBeforeFirstQuestion:
      firstQuestion < 0 ? null : stepsOf(events.slice(0, firstQuestion), 'lookup').length,
    approvals: stepsOf(events, 'approval').map(({ command, approved }) => ({ command, approved })),
    commits: Number(commits),
    diffBlocks: stepsOf(events, 'diff_block').length,
    commands: stepsOf(events, 'command').length,
    finalText: message,
    phoneView: renderSteps(events),
    events,
  };
}

interface EvalOptions extends Omit<TicketOptions, 'check'> {
  readonly checks: readonly TicketCheck[];
  /** Called with each result as soon as it is available. */
  readonly onResult: (result: TicketResult) => Promise<void>;
}

/**
 * Runs the tickets one after another. Throws if the tests already fail before any change, since they
 * would then say nothing about the agent.
 */
export async function runEval({ checks, onResult, ...options }: EvalOptions): Promise<void> {
  const { pass, outputTail } = await testUntouched(options);
  if (!pass) {
    throw new Error(
      `"${options.tests.command}" fails before any change is made; nothing was spent:\n${outputTail}`,
    );
  }
  for (const check of checks) await onResult(await runTicket({ ...options, check }));
}

type EvalFolders = Pick<TicketOptions, 'repoPath' | 'scratchDir'>;

/**
 * Runs the tests in a copy, so that it doesn't matter what other runs do in the repository in the
 * meantime, or what a killed run leaves behind.
 */
async function testUntouched({
  repoPath,
  scratchDir,
  tests,
}: EvalFolders & Pick<TicketOptions, 'tests'>): Promise<TestRun> {
  const copy = join(scratchDir, 'untouched');
  const stop = new AbortController();
  const { signal } = stop;
  const run = runSafeGit(scratchDir, ['clone', '-q', '--shared', repoPath, copy], { signal }).then(
    () => runTests(copy, tests, signal),
  );
  return await withCleanUp(
    () => run,
    async () => {
      // Tests that are still running would write into the folder while it is being removed.
      stop.abort();
      await run.catch(() => undefined);
      await rm(copy, { recursive: true, force: true });
    },
  );
}

/**
 * Names the worktree after the ticket and the current second. If another run has taken that name, it
 * tries again a second later.
 */
async function addWorktree({ repoPath, scratchDir }: EvalFolders, key: string) {
  for (;;) {
    const name = `${key.toLowerCase()}-${timeStamp()}`;
    const branch = `kelvo/${name}`;
    try {
      await runSafeGit(repoPath, ['branch', '--no-track', branch, 'HEAD']);
    } catch (error) {
      if (!(await runSafeGit(repoPath, ['branch', '--list', branch]))) throw error;
      await setTimeout(1000);
      continue;
    }
    const worktree = join(await realpath(scratchDir), name);
    await runSafeGit(repoPath, ['worktree', 'add', '-q', worktree, branch]);
    return { branch, worktree };
  }
}

/** Returns the current time in UTC, such as "20261230T102200". */
export function timeStamp(): string {
  return new Date().toISOString().replaceAll(/[-:]/g, '').slice(0, 15);
}

function stepsOf<Type extends CodingStepEvent['type']>(
  events: readonly CodingStepEvent[],
  type: Type,
): Extract<CodingStepEvent, { type: Type }>[] {
  return events.filter(
    (event): event is Extract<CodingStepEvent, { type: Type }> => event.type === type,
  );
}
