import { setTimeout as sleepFor } from 'node:timers/promises';

import { startRunDeadline } from '../../../core/providers/toolLoop/runDeadline.ts';
import { estimateCostUsd } from '../../../models/pricing.ts';
import { errorText } from '../../../shared/errors.ts';
import { cutText } from '../../../shared/text.ts';
import { takeScreenshot } from '../guards/cursor.ts';
import { parseAnswer } from './answer.ts';
import { BROWSE_SYSTEM_PROMPT, BUDGET_EXHAUSTED, questionText } from './browsePrompt.ts';
import {
  BROWSE_DEFAULT_CAPS,
  BROWSE_THINKING_LEVEL,
  type BrowseLoopOptions,
  type BrowseRunResult,
  emptyRunResult,
} from './browseRun.ts';
import { callModel, type ModelFailure } from './callModel.ts';
import { count, createCallRunner, type RunningBrowse } from './carryOutCalls.ts';
import { type InputItem, pngImage } from './interactions.ts';
import { readPageText } from './pageText.ts';
import { createPageView } from './pageView.ts';
import { unlessAborted } from './unlessAborted.ts';

/** The extra time after the run's own limit in which the model can answer from what it has seen. */
const LAST_TURN_MS = 60_000;
/** From here on, the model learns how much is left. */
const FEW_STEPS = 8;
const FEW_SECONDS = 90;

/**
 * Answers one question by letting the model look at the page and use it, read-only. Rejects only if
 * there is nothing to look at in the first place.
 */
export async function runBrowseLoop(options: BrowseLoopOptions): Promise<BrowseRunResult> {
  const { driver, signal: stopped = new AbortController().signal, sleep = sleepFor } = options;
  const caps = { ...BROWSE_DEFAULT_CAPS, ...options.caps };
  const result = emptyRunResult();
  const startedAt = performance.now();
  const deadline = startRunDeadline(caps.maxWallMs + LAST_TURN_MS, 'The browse');
  const signal = AbortSignal.any([stopped, deadline.signal]);
  const view = createPageView(driver, signal, sleep);
  const { requestHost } = options;
  let hasBegun = false;
  try {
    const png = await view.screenshot();
    const allowedUrl = await view.url();
    await options.onStep?.({ step: 0, png, url: allowedUrl });
    hasBegun = true;
    const first: InputItem[] = [{ type: 'text', text: questionText(options) }, pngImage(png)];
    await converse(first, caps, {
      options: { ...options, sleep },
      result,
      view,
      allowedUrl,
      signal,
      msLeft: () => deadline.leftMs() - LAST_TURN_MS,
      // The time that the engineer takes to decide doesn't count. The run may be stopped in the
      // meantime.
      requestHost:
        requestHost &&
        ((url) => unlessAborted(signal, () => deadline.excluding(() => requestHost(url)))),
    });
  } catch (error) {
    if (stopped.aborted) result.outcome = 'cancelled';
    else if (deadline.signal.aborted) result.outcome = 'no_answer';
    else if (hasBegun) fail(result, errorText(error));
    else throw error;
  } finally {
    deadline.stop();
  }
  result.wallMs = Math.round(performance.now() - startedAt);
  result.costUsd = Math.round(result.costUsd * 1e6) / 1e6;
  result.parsed = parseAnswer(result.text);
  return result;
}

/** Repeats turns until there is a result. Rejects if the run is ended in the meantime. */
async function converse(
  first: InputItem[],
  caps: typeof BROWSE_DEFAULT_CAPS,
  run: RunningBrowse,
): Promise<void> {
  const { options, result, signal, msLeft } = run;
  const { driver, model, create, sleep = sleepFor } = options;
  const carryOut = createCallRunner(run);
  let input = first;
  let previousId: string | undefined;
  let isForced = false;
  let isOutOfTime = false;
  for (;;) {
    const isUsedUp =
      result.steps >= caps.maxSteps ||
      isOutOfTime ||
      msLeft() <= 0 ||
      result.costUsd >= caps.maxUsd;
    if (isUsedUp && !isForced) {
      isForced = true;
      input = withNote(input, BUDGET_EXHAUSTED);
    }
    const reply = await callModel({
      create,
      request: {
        model,
        system_instruction: options.systemPrompt ?? BROWSE_SYSTEM_PROMPT,
        input,
        tools: [{ type: 'computer_use', environment: 'browser' }],
        generation_config: { thinking_level: BROWSE_THINKING_LEVEL },
        ...(previousId !== undefined && { previous_interaction_id: previousId }),
      },
      signal,
      msLeft: () => msLeft() + (isForced ? LAST_TURN_MS : 0),
      sleep,
      onRetry: (kind) => count(result.retriesByKind, kind),
      onReply({ inputTokens, outputTokens }) {
        result.inputTokens += inputTokens;
        result.outputTokens += outputTokens;
        result.costUsd += estimateCostUsd('google', model, { inputTokens, outputTokens }) ?? 0;
      },
      jpeg: async () => (await takeScreenshot(driver, 'jpeg')).toString('base64'),
    });
    if ('message' in reply) {
      // What the model has seen may be enough.
      isOutOfTime = reply.isOutOfTime;
      if (isOutOfTime && !isForced) continue;
      await usePageText(run, reply);
      return;
    }
    const { calls } = reply;
    previousId = reply.id ?? previousId;
    if (calls.length === 0) {
      result.text = reply.text;
      result.outcome = isForced ? 'forced_answer' : 'answered';
      return;
    }
    if (isForced) return;
    const results = await carryOut(calls);
    if (!results) return;
    const stepsLeft = caps.maxSteps - result.steps;
    const secondsLeft = Math.round(msLeft() / 1000);
    const isShort = stepsLeft <= FEW_STEPS || secondsLeft <= FEW_SECONDS;
    input = isShort
      ? withNote(
          results,
          `Budget: ${stepsLeft} actions and ${secondsLeft}s left before you must answer.`,
        )
      : results;
  }
}

/**
 * A question and the results of calls are different kinds of input, and the vendor doesn't allow both
 * together.
 */
function withNote(input: InputItem[], text: string): InputItem[] {
  const note = { type: 'text', text } as const;
  const isQuestion = input.some(({ type }) => type === 'text');
  return [...input, isQuestion ? note : { type: 'user_input', content: [note] }];
}

/**
 * Records that the model has failed. If only its filter was in the way, the page's text is used
 * instead.
 */
async function usePageText({ options, result, signal }: RunningBrowse, failure: ModelFailure) {
  fail(result, failure.message);
  if (failure.kind !== 'safety') return;
  const page = await unlessAborted(signal, () => readPageText(options.driver)).catch(() =>
    signal.throwIfAborted(),
  );
  if (!page) return;
  result.outcome = 'page_text';
  result.pageText = page.text;
  if (page.cutChars > 0) result.pageTextCutChars = page.cutChars;
}

function fail(result: BrowseRunResult, message: string): void {
  result.outcome = 'api_error';
  result.error = cutText(message, 160);
}
