/*
 * Takes one window of a meeting from topic detection to a card, and ends as failed, empty or
 * delivered. Detection comes before the screen and the gather, so a window in which it finds
 * nothing costs no gather. The status store links one run to the next: failAt records a failure
 * there, later runs stop early while the store holds it, and a gather that ends without a failure
 * clears it. Storing comes before delivery, because the delivered card carries its id.
 */
import { envNumber } from '../../../shared/env.ts';
import { errorText } from '../../../shared/errors.ts';
import { classifyLlmError } from '../../../shared/llmErrors.ts';
import { cutText } from '../../../shared/text.ts';
import type { InteractionsDump } from '../../hub/interactionsDump.ts';
import type { LlmStatusStore } from '../../providers/llmStatus.ts';
import { failureCode } from '../../run/failureCode.ts';
import type { SurfacingCardPayload } from '../cardPayload.ts';
import { gatherCard, type GatherDeps } from '../gather/gatherCard.ts';
import { type GrabFrame, lookAtScreen } from '../gather/gatherFrame.ts';
import type { SurfacingTopic } from '../surfacingTopic.ts';
import { startAnswerFirst } from './answerFirst.ts';
import { type DetectStageDeps, findTopic, type FoundTopic } from './findTopic.ts';
import { pumpRecord, runReport, visionReport } from './gatherReport.ts';
import type { LiveSurfaceInput } from './liveSurfaceInput.ts';
import { type LiveSurfaceResult, startSurfaceRun, type SurfaceRunListeners } from './surfaceRun.ts';

export interface LiveSurfaceDeps extends SurfaceRunListeners, GatherDeps, DetectStageDeps {
  /** The most turns of the gather; the environment's unless given, else 50. */
  readonly maxTurns?: number | undefined;
  readonly bundleVersion?: string | undefined;
  /** While it holds a failure of the provider, no model is called. */
  readonly statusStore?: LlmStatusStore | undefined;
  readonly interactions?: InteractionsDump | undefined;
  readonly meetingId?: string | undefined;
  readonly grabFrame?: GrabFrame | undefined;
  /** Stores the card before anybody sees it, and gives its id. */
  readonly persistCard?: ((card: SurfacingCardPayload) => Promise<string>) | undefined;
}

/**
 * One run of live surfacing: is there something worth a card, and if so, which one? Its failures are
 * told as events; it rejects only when a listener throws.
 */
export async function runLiveSurface(
  input: LiveSurfaceInput,
  deps: LiveSurfaceDeps,
): Promise<LiveSurfaceResult> {
  const { engine, statusStore, interactions } = deps;
  const { provider } = engine;
  const run = startSurfaceRun(deps, { provider, bundleVersion: deps.bundleVersion || undefined });
  // Shared by both stages that call a model. The provider's status is recorded before the run is
  // told to fail, so it is already up to date when the failure is reported.
  const failAt = (
    stageCode: 'DETECT_THREW' | 'QUERY_THREW',
    failure: unknown,
    lostCard?: SurfacingCardPayload,
  ): Promise<LiveSurfaceResult> => {
    statusStore?.record(provider, classifyLlmError(failure));
    const code = failureCode(failure, TOLD_CLASSES);
    // QUERY_THREW is the general code, so it gives way to the code of the stage: an unclassified
    // failure in detection reads DETECT_THREW. A more telling code passes through unchanged.
    return run.fail(code === 'QUERY_THREW' ? stageCode : code, lostCard);
  };

  if (provider !== 'local' && engine.apiKey === '') return await run.fail('NO_KEY');
  const blocked = statusStore?.get(provider);
  // Repeats the stored code, so the reason is still told although no request goes out.
  if (blocked) return await run.fail(blocked.errorCode);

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
      // Taken before emit, so the time that a listener needs isn't counted as waiting for the
      // answer.
      const afterMs = Date.now() - run.startedAt;
      if (run.emit({ type: 'answer_first', data: { answer } })) answerFirstMs = afterMs;
    });
  }

  const vision = await lookAtScreen(deps.grabFrame, engine.model, input.triggerWindowMs);
  // A run set off by a screen change has nothing to look at without a frame, so it ends before the
  // gather is paid for. Its report tells why the frame was skipped.
  if (input.screenChangeTriggered && !vision.frame) return await run.endEmpty(visionReport(vision));
  // The sources are awaited here and not earlier, so a slow one delays neither detection nor the
  // first answer. A question found by detection wins over the one in the input.
  const gathered = await gatherCard(
    {
      ...input,
      discoveredContext: await input.discoveredContext,
      detectedTopic: topic?.topic,
      directedQuestion: directedQuestion ?? input.directedQuestion,
    },
    vision,
    { runId: run.runId, maxTurns: turnCap(input, topic, deps.maxTurns) },
    deps,
  );
  const { card, end, userPrompt, rejectedSourceLabels } = gathered;
  if ('failure' in end) {
    const text = cutText(errorText(end.failure), 300);
    console.error(`[live-surface] ${provider} gather threw: ${text}`);
    return await failAt('QUERY_THREW', end.failure, card);
  }

  // The key works, card or not.
  statusStore?.clear(provider);
  // The question text falls back from the detected topic to the explicit query, then to the
  // directed question.
  const record = pumpRecord({
    card,
    startedAt: run.startedAt,
    runId: run.runId,
    meetingId: deps.meetingId,
    questionText: topic?.topic ?? input.explicitQuery ?? input.directedQuestion ?? '',
    systemPrompt: deps.gatherSystemPrompt,
    userPrompt,
    model: end.result.model,
    provider,
    corpusManifest: {
      warm: {
        architectureMap: Boolean(input.architectureMap),
        projectIdentity: Boolean(input.projectIdentity),
        compactRepoMap: Boolean(deps.sources.compactRepoMap),
      },
    },
  });
  // Not awaited, so the dump can't delay the card. The catch keeps a rejected append from becoming
  // an unhandled rejection.
  interactions?.append(record).catch(() => undefined);
  const cardId = card && (await storeCard(card, deps));

  // Built before it is known whether there is a card, because an empty gather has used turns and
  // tokens too.
  const report = {
    ...runReport(provider, end.result),
    ...found.report,
    ...(answerFirstMs !== undefined && { answerFirst: true as const, answerFirstMs }),
    ...visionReport(vision),
    rejectedSourceLabels: rejectedSourceLabels.length > 0 ? rejectedSourceLabels : undefined,
    affectsUser: topic?.affectsUser,
    detectMateriality: topic?.materiality,
    directedQuestion: directedQuestion ? (true as const) : undefined,
    captureStartBrief: input.captureStartBrief ? (true as const) : undefined,
  };
  if (!card) return await run.endEmpty(report);
  const affectsUser = topic?.affectsUser;
  return await run.deliver(
    { card, ...(cardId && { cardId }), ...(affectsUser !== undefined && { affectsUser }) },
    report,
  );
}

const TOLD_CLASSES = ['CREDITS', 'AUTH', 'RATE_LIMIT', 'MODEL', 'TIMEOUT', 'NETWORK'] as const;

/** Somebody waits for the engineer's answer. */
const ANSWER_MODE_MAX_TURNS = 3;
const DEFAULT_MAX_TURNS = 50;

/**
 * The environment is read only if the caller gives no limit. A value of 0 there falls through to
 * 50, whereas a 0 from the caller stands. For a question to the engineer, 50 becomes 3, but a
 * limit of 2 stays 2.
 */
function turnCap(
  { precomputedDetect }: LiveSurfaceInput,
  topic: SurfacingTopic | undefined,
  maxTurns = envNumber(process.env, 'KELVO_SURFACE_GATHER_MAX_TURNS') || DEFAULT_MAX_TURNS,
): number {
  // Either verdict is enough: the one that came with the transcript or the one that detection
  // returned. A blank question doesn't count.
  const isAsked = [precomputedDetect, topic].some((verdict) => verdict?.directedQuestion?.trim());
  return isAsked ? Math.min(maxTurns, ANSWER_MODE_MAX_TURNS) : maxTurns;
}

/**
 * Picks the fields that listeners may see, so materiality stays out of the event. The check
 * against undefined keeps an affectsUser of false, which a plain truth test would drop.
 */
function shownOf({ topic, triggerPhrase, affectsUser, directedQuestion }: SurfacingTopic) {
  return {
    topic,
    ...(triggerPhrase && { triggerPhrase }),
    ...(affectsUser !== undefined && { affectsUser }),
    ...(directedQuestion && { directedQuestion }),
  };
}

/** A card that can't be stored is worth showing all the same. */
async function storeCard(
  card: SurfacingCardPayload,
  { persistCard }: LiveSurfaceDeps,
): Promise<string | undefined> {
  try {
    // The await has to be inside the try: returning the bare promise would let its rejection
    // escape the catch and cost the run its card.
    return (await persistCard?.(card)) || undefined;
  } catch (error) {
    const text = errorText(error);
    console.warn(`[live-surface] store-first persist failed (card still delivered): ${text}`);
    return undefined;
  }
}
