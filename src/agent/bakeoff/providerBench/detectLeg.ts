/*
 * Measures how well one model spots topics in recorded transcript windows, held against what the
 * live model found in them. runDetectLeg sends the windows through detectOne, a few at a time, and
 * then scores and prices the rows that come back. A window whose call fails becomes a row marked
 * errored instead of ending the leg; such rows stay in the result but count neither in the score
 * nor in the costs. completeOn gives every provider the same shape, a completion that reports its
 * usage through a callback.
 */
import { errorText } from '../../../shared/errors.ts';
import { cutText } from '../../../shared/text.ts';
import type { LlmComplete, OnUsage, ToolLoopUsage } from '../../providers/contracts.ts';
import { createOpenAIClient } from '../../providers/openai/client.ts';
import { createOpenAICompleteFromClient } from '../../providers/openai/complete.ts';
import { usageOf } from '../../providers/openai/conversation.ts';
import { estimateCostUsd } from '../../providers/pricing.ts';
import { createDetectComplete } from '../../surfacing/detectComplete.ts';
import { detectSurfacingTopic } from '../../surfacing/detectTopic.ts';
import { isDetectVerdict } from '../detectReply.ts';
import { type BenchEngine, knownSum, perOne } from './benchEngine.ts';
import type { BenchWindow } from './benchWindows.ts';

export interface DetectWindowResult {
  readonly windowStartMs: number;
  /** What the live model found, and what this one did. */
  readonly ref: boolean;
  /**
   * Also false when the call failed, so look at errored before reading this as "no topic".
   */
  readonly pred: boolean;
  readonly topic?: string | undefined;
  readonly refTopic?: string | undefined;
  readonly inputTokens?: number | undefined;
  readonly outputTokens?: number | undefined;
  /**
   * 0 for a silent window, which costs no call; undefined when the call failed or told no usage.
   */
  readonly costUsd?: number | undefined;
  /** The call failed: that is no verdict. */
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

export interface DetectLegResult extends Omit<BenchEngine, 'apiKey'> {
  readonly rows: readonly DetectWindowResult[];
  readonly errored: number;
  /** Over the windows that were answered; none when there is none. */
  readonly score?: DetectScore | undefined;
  /**
   * Covers answered windows only, and is undefined as soon as one of them has no known cost.
   */
  readonly totalCostUsd?: number | undefined;
  readonly costPerWindowUsd?: number | undefined;
}

const WINDOWS_AT_ONCE = 6;

/** Looks for topics in the recorded windows, as the live path does, on any provider. */
export async function runDetectLeg(
  windows: readonly BenchWindow[],
  engine: BenchEngine,
  systemPrompt?: string,
): Promise<DetectLegResult> {
  const rows = await mapAtOnce(windows, WINDOWS_AT_ONCE, (window) =>
    detectOne(window, engine, systemPrompt),
  );
  const answered = rows.filter(({ errored }) => !errored);
  // With nothing answered this sum is 0, while the cost per window is undefined, as perOne doesn't
  // divide by a count of 0.
  const totalCostUsd = knownSum(answered.map(({ costUsd }) => costUsd));
  // Takes the key out, because the rest of the engine is spread into the result, and that ends up
  // in the report on the disk.
  const { apiKey: _, ...told } = engine;
  return {
    ...told,
    rows,
    errored: rows.length - answered.length,
    score: answered.length > 0 ? scoreDetect(answered) : undefined,
    totalCostUsd,
    costPerWindowUsd: perOne(totalCostUsd, answered.length),
  };
}

async function detectOne(
  { windowStartMs, ref, refTopic, transcript, alreadySurfacedTitles }: BenchWindow,
  engine: BenchEngine,
  systemPrompt: string | undefined,
): Promise<DetectWindowResult> {
  const known = { windowStartMs, ref, ...(refTopic && { refTopic }) };
  // The live path asks nothing about silence either.
  if (transcript === '') return { ...known, pred: false, costUsd: 0 };
  // Of this window alone: others are under way.
  let usage: ToolLoopUsage | undefined;
  // Covers the making of the client as well, so a failure there also becomes an errored row and
  // the other windows go on.
  try {
    const complete = await completeOn(engine, (told) => {
      usage = told;
    });
    const verdict = await detectSurfacingTopic(
      { transcriptWindow: transcript, alreadySurfacedTitles },
      {
        systemPrompt,
        // A reply that is no verdict raises an error here rather than being handed on as if the
        // model had answered.
        async complete(call) {
          const reply = await complete(call);
          if (isDetectVerdict(reply)) return reply;
          throw new Error('the reply could not be read');
        },
      },
    );
    // Usage can be read only now: the callback above fills it while the call runs. Were it told
    // more than once, the last would count.
    return {
      ...known,
      pred: verdict.detected,
      topic: verdict.topic,
      inputTokens: usage?.inputTokens,
      outputTokens: usage?.outputTokens,
      costUsd: usage && estimateCostUsd(engine.provider, engine.model, usage),
    };
  } catch (error) {
    // Tokens and cost are left out even if usage was told before the failure. The text is cut to
    // keep rows short.
    return { ...known, pred: false, errored: true, error: cutText(errorText(error), 120) };
  }
}

async function completeOn(
  { provider, apiKey, model, reasoningEffort }: BenchEngine,
  onUsage: OnUsage,
): Promise<LlmComplete> {
  // The other providers' completion takes the callback itself; only OpenAI's needs the wrapping
  // below.
  if (provider !== 'openai') return createDetectComplete(provider, apiKey, model, onUsage);
  const client = await createOpenAIClient({ apiKey });
  // The live completion has nobody to tell its usage to.
  const counting = {
    responses: {
      // Passes the request on unchanged and reads the usage from the finished response, which is
      // why streaming is ruled out by the type.
      async create(request: Parameters<typeof client.responses.create>[0] & { stream?: false }) {
        const response = await client.responses.create(request);
        onUsage(usageOf(response.usage));
        return response;
      },
    },
  };
  return createOpenAICompleteFromClient(counting, model, { reasoningEffort });
}

/**
 * Counts agreement with the live model, not with the truth. With 3 windows found by both, 1 by
 * this model alone and 2 by the live one alone, precision is 3/4 = 0.75, recall 3/5 = 0.6 and f1
 * 0.9/1.35, about 0.67.
 */
export function scoreDetect(
  pairs: readonly { readonly ref: boolean; readonly pred: boolean }[],
): DetectScore {
  const count = (is: (pair: { ref: boolean; pred: boolean }) => boolean) => pairs.filter(is).length;
  const truePos = count(({ ref, pred }) => ref && pred);
  const falsePos = count(({ ref, pred }) => !ref && pred);
  const falseNeg = count(({ ref, pred }) => ref && !pred);
  // A share of nothing is 0, not NaN: a model that never fires gets precision, recall and f1 of 0.
  const share = (part: number, of: number) => (of > 0 ? part / of : 0);
  const precision = share(truePos, truePos + falsePos);
  const recall = share(truePos, truePos + falseNeg);
  return {
    total: pairs.length,
    refFired: truePos + falseNeg,
    predFired: truePos + falsePos,
    truePos,
    falsePos,
    falseNeg,
    precision,
    recall,
    f1: share(2 * precision * recall, precision + recall),
  };
}

/** In the order of the items. */
async function mapAtOnce<Item, Result>(
  items: readonly Item[],
  limit: number,
  work: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  // One iterator for all takers: each step hands out the next item, so no item is worked on twice.
  // Calling entries() inside take would make every taker do the whole list.
  const waiting = items.entries();
  const take = async (): Promise<void> => {
    // Stored by index, since a later item may finish before an earlier one.
    for (const [index, item] of waiting) results[index] = await work(item);
  };
  // Takers beyond the number of items end at once. An error thrown by work would reject the whole
  // map, so detectOne turns its failures into rows.
  await Promise.all(Array.from({ length: limit }, take));
  return results;
}
