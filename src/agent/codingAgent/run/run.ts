import type { GoogleModelsClient } from '../../../core/providers/google/client.ts';
import { runGoogleToolLoop, startGatherDeadline } from '../../../core/providers/google/toolLoop.ts';
import type { KelvoTool } from '../../../core/tools/toolTypes.ts';
import { errorText } from '../../../shared/errors.ts';
import { cutText } from '../../../shared/text.ts';
import type { CodingRun, CodingRunOutcome, CodingRunRequest } from '../record/codingRun.ts';
import type { CodingStepEvent } from '../record/codingStep.ts';
import { atSentenceStart, UNNAMED_ENGINEER } from '../record/engineerName.ts';
import { ASK_TOOL } from '../tools/askTool.ts';
import { type CodingTools, createCodingTools } from '../tools/codingTools.ts';
import { codingSystemPrompt, codingUserPrompt } from './codingPrompts.ts';
import { CostCapExceededError, createCostCappedClient } from './costCap.ts';
import { createTurnFeed } from './turnFeed.ts';
import { withoutLogins } from './withoutLogins.ts';

export interface CodingRunOptions extends CodingRunRequest {
  readonly client: GoogleModelsClient;
  readonly model: string;
  /** The engineer's name. Undefined if it isn't known. */
  readonly engineer?: string | undefined;
  /** Tools for looking things up, bound to the engineer's context. */
  readonly contextTools: readonly KelvoTool[];
  /** The most that this run may spend. One model call may exceed it. */
  readonly capUsd: number;
  readonly sandboxExec?: string;
  /** Folders that no command may read. */
  readonly hidden?: readonly string[];
  /** The limit for turns with tool calls. Stops a runaway model that costs nothing. */
  readonly maxTurns?: number;
  /** Limits the run's own time. The clock stops while the run waits for the engineer. */
  readonly hardTimeoutMs?: number;
  /** An additional line for the prompt, for trials. */
  readonly extraLine?: string | undefined;
}

const MAX_TURNS = 80;
const HARD_TIMEOUT_MS = 4 * 60 * 60 * 1000;
const MAX_DETAIL_CHARS = 300;

/**
 * How long a stopped run waits for the answer that the model is working on, to know what it costs. The
 * program can't quit before that, and gets only a few seconds itself.
 */
const LAST_ANSWER_MS = 3_000;

export class StoppedError extends Error {
  override readonly name = 'StoppedError';

  constructor() {
    super('STOPPED: the session was stopped');
  }
}

/**
 * Starts one stretch of work on a session. The model works with its tools until it is done, is stopped
 * or has spent its budget.
 */
export function startCodingRun(options: CodingRunOptions): CodingRun {
  const stop = new AbortController();
  return { done: work(options, stop.signal), stop: () => stop.abort() };
}

async function work(options: CodingRunOptions, stop: AbortSignal): Promise<CodingRunOutcome> {
  const { startSeq } = options;
  const events: CodingStepEvent[] = [];
  const feed = createTurnFeed(options.onTurn);
  const deadline = startGatherDeadline(options.hardTimeoutMs ?? HARD_TIMEOUT_MS);
  stop.addEventListener('abort', () => deadline.limitTo(LAST_ANSWER_MS));
  const model = guardModel(options, stop, {
    async onCall() {
      await toolset?.settled();
      feed.flush();
    },
    onProse: (text) => toolset?.message(text),
  });

  // The tools stop when the run ends, for any reason.
  const end = new AbortController();
  const signal = AbortSignal.any([stop, end.signal]);
  const unlessEnded = rejectOnAbort(signal);
  async function askEngineer<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
    await feed.settle();
    return await unlessEnded(() => deadline.excluding(ask));
  }

  let toolset: CodingTools | undefined;
  let outcome: Pick<CodingRunOutcome, 'status' | 'message' | 'detail'>;
  try {
    const { worktree, engineer, shellPath, sandboxExec, hidden = [] } = options;
    toolset = await createCodingTools({
      worktree,
      engineer,
      startSeq,
      shellPath,
      sandboxExec,
      hidden,
      signal,
      onEvent(step) {
        const event = withoutLogins(step);
        events.push(event);
        feed.add(event);
        options.onEvent(event);
      },
      answer: (question) => askEngineer(() => options.ask(withoutLogins(question))),
      approve: (approval) => askEngineer(() => options.approve(withoutLogins(approval))),
    });
    const { tools, recordLookups, input, settled } = toolset;
    const offered = [...tools, ...recordLookups(options.contextTools)].map((tool) => ({
      ...tool,
      execute: (args: Parameters<KelvoTool['execute']>[0]) => unlessEnded(() => tool.execute(args)),
    }));
    // Recorded after the changes of the call that it comes with.
    const recordInput = (text: string) => void settled().then(() => input(text));
    const { text, hitTurnLimit } = await runGoogleToolLoop(
      {
        systemPrompt: codingSystemPrompt(options),
        userPrompt: codingUserPrompt(options),
        tools: offered.map((tool) => withInput(tool, options, recordInput)),
        model: options.model,
        maxTurns: options.maxTurns ?? MAX_TURNS,
        // A run that fails has lost its train of thought.
        patience: 'reconnect',
        // None of these tools is gated, because the shell asks the engineer itself.
        gate: (_name, updatedInput) => Promise.resolve({ behavior: 'allow', updatedInput }),
      },
      model.client,
      deadline,
    );
    stop.throwIfAborted();
    if (hitTurnLimit)
      throw new Error('Kelvo used up its steps before it could say what it has done.');
    outcome = { status: 'finished', message: text.trim() };
  } catch (error) {
    outcome = { message: '', ...failureOf(error, stop.aborted, model.hitCap()) };
  }

  deadline.stop();
  end.abort();
  await toolset?.dispose();
  if (outcome.message) toolset?.message(outcome.message);
  await feed.settle();
  return {
    ...withoutLogins(outcome),
    costUsd: model.spentUsd(),
    events,
    lastSeq: events.at(-1)?.seq ?? startSeq,
    modelTurns: model.turns(),
  };
}

/** Keeps the model's client within the run's budget. After a stop, it makes no more calls. */
function guardModel(
  { client, capUsd, onCost }: CodingRunOptions,
  stop: AbortSignal,
  { onCall, onProse }: { onCall: () => Promise<void>; onProse: (text: string) => void },
) {
  const caps = { perRunCapUsd: capUsd, totalCapUsd: Infinity, ledger: { spentUsd: 0 } };
  const capped = createCostCappedClient(client, caps);
  let turns = 0;
  let hitCap = false;
  const guarded: GoogleModelsClient = {
    models: {
      async generateContent(request) {
        if (stop.aborted) throw new StoppedError();
        turns += 1;
        // An answer with a long file takes minutes. Other roles have to be faster.
        const config = { ...request.config, httpOptions: {} };
        try {
          // The last turn is fully recorded while the model thinks, even if the call fails.
          const recorded = onCall();
          const response = await capped.client.models
            .generateContent({ ...request, config })
            .finally(() => recorded);
          onCost?.(capped.spentUsd());
          if (stop.aborted) throw new StoppedError();
          const prose = response.text?.trim();
          // A text without calls is the run's last message, which is recorded separately.
          if (prose && response.functionCalls?.length) onProse(prose);
          return response;
        } catch (error) {
          hitCap ||= error instanceof CostCapExceededError;
          throw error;
        }
      },
    },
  };
  return {
    client: guarded,
    spentUsd: capped.spentUsd,
    turns: () => turns,
    hitCap: () => hitCap,
  };
}

/** Returns a function that does some work, but rejects as soon as the signal fires. */
function rejectOnAbort(signal: AbortSignal) {
  const ended = new Promise<never>((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(new StoppedError()));
  });
  ended.catch(() => undefined);
  return async <Result>(work: () => Promise<Result>): Promise<Result> => {
    if (signal.aborted) throw new StoppedError();
    return await Promise.race([work(), ended]);
  };
}

/**
 * Passes on what the engineer says while the run is working: the model gets it with the next result.
 */
function withInput(
  tool: KelvoTool,
  { takeInput, engineer = UNNAMED_ENGINEER }: CodingRunOptions,
  record: (text: string) => void,
): KelvoTool {
  return {
    ...tool,
    async execute(args) {
      const result = await tool.execute(args);
      const words = takeInput().filter((text) => text.trim() !== '');
      if (words.length === 0) return result;
      words.forEach(record);
      // An earlier "yes" must not look like a second answer to a question.
      const when =
        tool.name === ASK_TOOL ? 'before seeing your question' : 'while you were working';
      const lines = words.map(
        (text) => `${atSentenceStart(engineer)} sent you this ${when}: "${text}"`,
      );
      const block = { type: 'text', text: `\n\n${lines.join('\n')}` } as const;
      return { ...result, content: [...result.content, block] };
    },
  };
}

function failureOf(
  error: unknown,
  isStopped: boolean,
  hitCap: boolean,
): Pick<CodingRunOutcome, 'status' | 'detail'> {
  if (isStopped) return { status: 'stopped' };
  if (hitCap) return { status: 'cost-cap' };
  const [firstLine = ''] = errorText(error).split('\n', 1);
  return { status: 'failed', detail: cutText(firstLine, MAX_DETAIL_CHARS) };
}
