/*
 * Drives a run through a fixed order: provider status, topic, first answer, the engineer's
 * sources, screen, gather, storage, ending. The stages share the run object from startSurfaceRun:
 * they emit steps through it, and each return hands back what one of its ending methods gives. The
 * first answer goes off beside the gather and isn't awaited, so it may arrive at any point until
 * the run is over. A gather without a failure clears the provider's status, even if it brings no
 * card.
 */
import { lacksKey } from '../../core/run/engine.ts';
import { failureCode, REPORTED_CLASSES } from '../../core/run/failureCode.ts';
import type { SurfacingCardPayload } from '../../data/memory/card.ts';
import { isAnswerDue } from '../../data/prompts/gatherPrompt.ts';
import { envNumber } from '../../shared/env.ts';
import { errorText } from '../../shared/errors.ts';
import { type ClassedError, classifyLlmError, failureClassOf } from '../../shared/llmErrors.ts';
import { logText } from '../../shared/text.ts';
import { startAnswerFirst } from './answerFirst.ts';
import { findTopic, type FoundTopic } from './findTopic.ts';
import { gatherCard } from './gatherCard.ts';
import { lookAtScreen } from './gatherFrame.ts';
import { gatherReport, pumpRecord, visionReport } from './gatherReport.ts';
import type { LiveSurfaceDeps, LiveSurfaceInput } from './liveSurfaceTypes.ts';
import { type LiveSurfaceResult, startSurfaceRun } from './surfaceRun.ts';
import type { SurfacingTopic } from './surfacingTopic.ts';

/**
 * Runs live surfacing once: does anything deserve a card, and if so, which one? Failures are reported
 * as events. Rejects only if a listener throws.
 */
export async function runLiveSurface(
  input: LiveSurfaceInput,
  deps: LiveSurfaceDeps,
): Promise<LiveSurfaceResult> {
  const { engine, statusStore } = deps;
  const { provider } = engine;
  const run = startSurfaceRun(deps, { provider, bundleVersion: deps.bundleVersion || undefined });
  const failAt = (
    stageCode: 'DETECT_THREW' | 'QUERY_THREW',
    failure: unknown,
  ): Promise<LiveSurfaceResult> => {
    statusStore?.record(provider, classifyLlmError(failure), run.startedAt);
    const code = failureCode(failure, [...REPORTED_CLASSES, 'NETWORK']);
    // The general code is narrowed to the stage, so a failure in detection without a class of its
    // own reads DETECT_THREW.
    const errorCode = code === 'QUERY_THREW' ? stageCode : code;
    // Anything can be thrown, even null. Object() turns null and undefined into an empty object,
    // so reading hasCost can't throw here.
    const { hasCost } = Object(failure) as ClassedError;
    return run.fail({
      errorCode,
      errorClass: failureClassOf(failure),
      ...(hasCost && { hasCost }),
    });
  };

  if (lacksKey(engine)) return await run.fail({ errorCode: 'NO_KEY' });
  const blocked = statusStore?.get(provider);
  if (blocked) return await run.fail({ errorCode: blocked.errorCode });

  run.emit({ type: 'detecting_topic' });
  let found: FoundTopic;
  try {
    found = await findTopic(input, deps);
  } catch (failure) {
    return await failAt('DETECT_THREW', failure);
  }
  const { topic } = found;
  if (found.isNothing) return await run.endEmpty(found.report);
  if (topic) run.emit({ type: 'topic_detected', data: shownOf(topic) });
  run.emit({ type: 'surfacing' });

  const directedQuestion = topic?.directedQuestion;
  let answerFirstMs: number | undefined;
  if (directedQuestion) {
    startAnswerFirst({ ...input, directedQuestion }, engine, (answer) => {
      const afterMs = Date.now() - run.startedAt;
      // After the run's complete event, emit returns false. A late answer is then dropped and no
      // time is noted, so telemetry doesn't claim an answer that the page never got.
      if (run.emit({ type: 'answer_first', data: { answer } })) answerFirstMs = afterMs;
    });
  }

  const discoveredContext = await input.discoveredContext;
  // Nothing may hold up the frame after this: the engineer can forbid it at any time.
  const vision = await lookAtScreen(deps.grabFrame, engine.model, input.triggerWindowMs);
  // Without a frame, a screen change gives no reason to gather, so the run ends before that cost.
  if (input.screenChangeTriggered && !vision.frame) return await run.endEmpty(visionReport(vision));
  // Kept in a variable because the ending reads it too: whether an answer is due depends on the
  // same input that the gather had.
  const gatherInput = {
    ...input,
    discoveredContext,
    detectedTopic: topic?.topic,
    directedQuestion: directedQuestion ?? input.directedQuestion,
  };
  const gathered = await gatherCard(
    gatherInput,
    vision,
    { runId: run.runId, maxTurns: turnCap(input, topic, deps.maxTurns) },
    deps,
  );
  const { card, end } = gathered;
  // Past this check, end holds a result, which the record and the report below rely on.
  if ('failure' in end) {
    const text = logText(errorText(end.failure), 300);
    console.error(`[live-surface] ${provider} gather threw: ${text}`);
    return await failAt('QUERY_THREW', end.failure);
  }

  // The key works, whether or not there is a card.
  statusStore?.clear(provider);
  const finished = { input, deps, run, found, vision, gathered, result: end.result };
  // Runs beside the rest, and its rejection is swallowed: a dump that can't be written must not
  // hold up or break the card.
  deps.interactions?.append(pumpRecord(finished)).catch(() => undefined);
  const cardId = card && (await storeCard(card, deps));
  // Put together after the card is stored, so a first answer that arrived during the gather or the
  // storing is still counted.
  const report = {
    ...gatherReport(finished),
    ...(answerFirstMs !== undefined && { answerFirst: true as const, answerFirstMs }),
  };
  if (!card) {
    // When somebody asked, an empty gather is shown to the page as an error instead of no_topic.
    // Telemetry still gets ok: true.
    const isOwed = isAnswerDue(gatherInput);
    return isOwed ? await run.endUnanswered(report) : await run.endEmpty(report);
  }
  const affectsUser = topic?.affectsUser;
  return await run.deliver(
    { card, ...(cardId && { cardId }), ...(affectsUser !== undefined && { affectsUser }) },
    report,
  );
}

/** Somebody is waiting for the engineer's answer. */
const ANSWER_MODE_MAX_TURNS = 3;
const DEFAULT_MAX_TURNS = 50;

/**
 * The default applies only when the caller's limit is undefined; an environment value of 0 then
 * gives 50. With a question to the engineer the smaller number wins: 50 becomes 3, and 2 stays 2.
 */
function turnCap(
  { precomputedDetect }: LiveSurfaceInput,
  topic: SurfacingTopic | undefined,
  maxTurns = envNumber(process.env, 'KELVO_SURFACE_GATHER_MAX_TURNS') || DEFAULT_MAX_TURNS,
): number {
  const isAsked = [precomputedDetect, topic].some((verdict) => verdict?.directedQuestion?.trim());
  return isAsked ? Math.min(maxTurns, ANSWER_MODE_MAX_TURNS) : maxTurns;
}

/**
 * Copies chosen fields only, so the rest of the verdict isn't sent to the page. An affectsUser of
 * false is kept; an empty phrase or question is left out.
 */
function shownOf({ topic, triggerPhrase, affectsUser, directedQuestion }: SurfacingTopic) {
  return {
    topic,
    ...(triggerPhrase && { triggerPhrase }),
    ...(affectsUser !== undefined && { affectsUser }),
    ...(directedQuestion && { directedQuestion }),
  };
}

/** A card that can't be stored is still worth showing. */
async function storeCard(
  card: SurfacingCardPayload,
  { persistCard }: LiveSurfaceDeps,
): Promise<string | undefined> {
  try {
    // Awaited inside the try, so a rejected store ends in the warning and the card goes out
    // without an id.
    return (await persistCard?.(card)) || undefined;
  } catch (error) {
    const text = errorText(error);
    console.warn(`[live-surface] store-first persist failed (card still delivered): ${text}`);
    return undefined;
  }
}
