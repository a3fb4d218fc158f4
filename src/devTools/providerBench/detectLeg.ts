/*
 * Measures how well a model decides whether a stretch of a meeting deserves a card, compared with
 * the recorded verdict of the live model. Several windows are in progress at once, and each one
 * ends as a row, whether it was silent, answered or failed. After every window the caller is
 * offered a function that builds the leg from the rows so far, and the same function builds the
 * final result. Usage is collected per window through a callback, because the detection itself
 * returns only a verdict.
 */
import { createDetectComplete } from '../../agent/surfacing/detectComplete.ts';
import { detectSurfacingTopic } from '../../agent/surfacing/detectTopic.ts';
import { type LlmComplete, type OnUsage, THINKING_TOKENS } from '../../core/providers/contracts.ts';
import { lazyComplete } from '../../core/providers/lazyComplete.ts';
import { createOpenAIClient } from '../../core/providers/openai/client.ts';
import { createOpenAIAsk } from '../../core/providers/openai/complete.ts';
import { usageOf } from '../../core/providers/openai/conversation.ts';
import { startRunDeadline } from '../../core/providers/toolLoop/runDeadline.ts';
import { type ToolLoopUsage, estimateCostUsd, sumOfUsage } from '../../models/pricing.ts';
import { errorText } from '../../shared/errors.ts';
import { shareOf } from '../../shared/figures.ts';
import { cutText } from '../../shared/text.ts';
import { isDetectVerdict } from '../detect/detectReply.ts';
import {
  type BenchEngine,
  costOf,
  isUnanswered,
  type LegProgress,
  type OnWindow,
} from './benchEngine.ts';
import type { BenchWindow } from './benchWindows.ts';

export interface DetectWindowResult {
  readonly windowStartMs: number;
  /** Whether the live model found a topic, and whether this one did. */
  readonly ref: boolean;
  readonly pred: boolean;
  readonly topic?: string | undefined;
  readonly refTopic?: string | undefined;
  readonly inputTokens?: number | undefined;
  readonly outputTokens?: number | undefined;
  readonly costUsd?: number | undefined;
  /** The call failed, which is no verdict, even if it had to be paid for. */
  readonly errored?: true;
  readonly error?: string;
}

export interface DetectScore {
  readonly total: number;
  readonly refFired: number;
  readonly predFired: number;
  readonly truePos: number;
  readonly falsePos: number;
  readonly falseNeg: number;
  readonly precision: number;
  readonly recall: number;
  readonly f1: number;
}

/**
 * The API key is left out of the type, and `legOf` drops it from the value too, since legs are
 * written to the report.
 */
export interface DetectLegResult extends Omit<BenchEngine, 'apiKey'>, LegProgress {
  readonly rows: readonly DetectWindowResult[];
  /** Covers the windows that were answered. Undefined if there are none. */
  readonly score?: DetectScore | undefined;
  readonly totalCostUsd?: number | undefined;
  readonly costPerWindowUsd?: number | undefined;
}

/**
 * Bounds the number of workers, and so the number of windows in progress at the same time.
 */
const MAX_CONCURRENT_WINDOWS = 6;
/** Left alone, a vendor's client waits for ten minutes and then tries again. */
const WINDOW_LIMIT_MS = 300_000;

/** Looks for topics in the recorded windows on any provider, in the same way as the live path. */
export async function runDetectLeg(
  windows: readonly BenchWindow[],
  engine: BenchEngine,
  systemPrompt?: string,
  onWindow?: OnWindow<DetectLegResult>,
): Promise<DetectLegResult> {
  // The inner function is passed on uncalled, so a caller that doesn't want to save yet doesn't
  // pay for the scoring.
  const rows = await mapConcurrently(
    windows,
    MAX_CONCURRENT_WINDOWS,
    (window) => detectOne(window, engine, systemPrompt),
    (soFar) => onWindow?.(() => legOf(windows, engine, soFar())),
  );
  return legOf(windows, engine, rows);
}

function legOf(
  windows: readonly BenchWindow[],
  { apiKey: _, ...engine }: BenchEngine,
  rows: readonly DetectWindowResult[],
): DetectLegResult {
  // Silent windows count as answered, with no topic and a cost of 0, but not as asked. With 10
  // windows, 2 of them silent and 1 failed, `asked` is 8, `errored` is 1 and the score and mean
  // cost cover 9 rows. If all 8 fail, the two silent rows alone must not produce a score, which is
  // why `isUnanswered` is consulted below.
  const answered = rows.filter(({ errored }) => !errored);
  // Counted over all windows of the leg, not just the finished rows, so it stays the same while
  // the leg runs.
  const asked = windows.filter(({ transcript }) => transcript !== '').length;
  const progress = { asked, errored: rows.length - answered.length };
  const { total, each } = costOf(answered, progress);
  return {
    ...engine,
    rows,
    ...progress,
    score: isUnanswered(progress) ? undefined : scoreDetect(answered),
    totalCostUsd: total,
    costPerWindowUsd: each,
  };
}

async function detectOne(
  { windowStartMs, ref, refTopic, transcript, alreadySurfacedTitles }: BenchWindow,
  engine: BenchEngine,
  systemPrompt: string | undefined,
): Promise<DetectWindowResult> {
  // The fields that every outcome shares, so that failed rows can still be matched with their
  // window.
  const known = { windowStartMs, ref, ...(refTopic && { refTopic }) };
  // The live path doesn't send silence to a model either.
  if (transcript === '') return { ...known, pred: false, costUsd: 0 };
  // The usage of this window alone, since others run at the same time.
  let usage: ToolLoopUsage | undefined;
  // A function, because `usage` is filled in only while the calls run. If no usage was reported,
  // the cost stays undefined rather than 0, and `costOf` then treats the leg's total as unknown.
  const spent = () => ({
    inputTokens: usage?.inputTokens,
    outputTokens: usage?.outputTokens,
    costUsd: usage && estimateCostUsd(engine.provider, engine.model, usage),
  });
  // Started once per window, so all calls made for it share the same five minutes.
  const deadline = startRunDeadline(WINDOW_LIMIT_MS, 'The window');
  try {
    // Adds up the usage, in case one window takes more than one request.
    const complete = completeOn(engine, (request) => {
      usage = sumOfUsage(usage, request);
    });
    const verdict = await detectSurfacingTopic(
      { transcriptWindow: transcript, alreadySurfacedTitles },
      {
        systemPrompt,
        async complete(call) {
          const { maxTokens = 0 } = call;
          // Thinking counts towards a reasoning model's output limit. Without the extra allowance
          // it could use up the room meant for the verdict.
          const ask = engine.reasoningEffort
            ? { ...call, maxTokens: maxTokens + THINKING_TOKENS }
            : call;
          const reply = await deadline.within(complete(ask));
          // An unreadable reply becomes an error here, so that it isn't passed on as a verdict.
          if (isDetectVerdict(reply)) return reply;
          throw new Error('the reply could not be read');
        },
      },
    );
    return { ...known, pred: verdict.detected, topic: verdict.topic, ...spent() };
  } catch (failure) {
    // The failure is stored in the row instead of being thrown, so one bad window doesn't end the
    // leg. What was spent before it is kept as well. The text is cut because it goes into the
    // report and onto the console.
    const error = cutText(errorText(failure), 120);
    return { ...known, pred: false, ...spent(), errored: true, error };
  } finally {
    // Runs on success and on failure, so no deadline outlives its window.
    deadline.stop();
  }
}

function completeOn(
  { provider, apiKey, model, reasoningEffort }: BenchEngine,
  onUsage: OnUsage,
): LlmComplete {
  // The other providers' completions take the usage callback directly; only OpenAI's needs the
  // wrapper below.
  if (provider !== 'openai') return createDetectComplete(provider, apiKey, model, onUsage);
  return lazyComplete(apiKey, async () => {
    const client = await createOpenAIClient({ apiKey });
    // The live completion doesn't report its usage, so the client is wrapped.
    const counting = {
      responses: {
        // Ruling out streaming in the type makes the result a complete response, which carries its
        // usage.
        async create(request: Parameters<typeof client.responses.create>[0] & { stream?: false }) {
          const response = await client.responses.create(request);
          if (response.usage) onUsage(usageOf(response.usage));
          return response;
        },
      },
    };
    return createOpenAIAsk(counting, model, { reasoningEffort });
  });
}

export function scoreDetect(
  pairs: readonly { readonly ref: boolean; readonly pred: boolean }[],
): DetectScore {
  // Pairs in which neither model fired are counted in `total` alone. With 6 true positives, 2
  // false positives and 4 false negatives, precision is 6/8 = 0.75, recall is 6/10 = 0.6 and F1 is
  // 0.9/1.35, about 0.67.
  const count = (is: (pair: { ref: boolean; pred: boolean }) => boolean) => pairs.filter(is).length;
  const truePos = count(({ ref, pred }) => ref && pred);
  const falsePos = count(({ ref, pred }) => !ref && pred);
  const falseNeg = count(({ ref, pred }) => ref && !pred);
  const precision = shareOf(truePos, truePos + falsePos);
  const recall = shareOf(truePos, truePos + falseNeg);
  return {
    total: pairs.length,
    refFired: truePos + falseNeg,
    predFired: truePos + falsePos,
    truePos,
    falsePos,
    falseNeg,
    precision,
    recall,
    f1: shareOf(2 * precision * recall, precision + recall),
  };
}

/** Returns the results in the order of the items. */
async function mapConcurrently<Item, Result>(
  items: readonly Item[],
  limit: number,
  work: (item: Item) => Promise<Result>,
  onResult: (soFar: () => Result[]) => Promise<void> | undefined,
): Promise<Result[]> {
  const results: Result[] = [];
  // One iterator shared by all workers. Each takes the next free item from it, so no item is
  // handled twice and a slow one holds up only its own worker.
  const waiting = items.entries();
  const take = async (): Promise<void> => {
    for (const [index, item] of waiting) {
      // Stored by index, because items may finish in a different order than they started.
      results[index] = await work(item);
      // Skips the gaps left by earlier items that are still in progress.
      await onResult(() => results.filter(() => true));
    }
  };
  // With fewer items than workers, the surplus workers find the iterator exhausted and finish at
  // once.
  await Promise.all(Array.from({ length: limit }, take));
  return results;
}
