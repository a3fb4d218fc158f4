/*
 * Describes a finished gather in two ways: as fields for telemetry and as a full record for
 * development. Both start from the same `FinishedGather`, but the first reduces the topic and the
 * question to flags and levels, while the second keeps their text along with the prompts. The
 * vision fields have a function of their own, which needs only what the gather saw and so works
 * without a finished run.
 */
import {
  buildInteractionRecord,
  type InteractionRecord,
} from '../../core/run/interactionRecord.ts';
import type { ToolRunResult } from '../../core/run/toolRun.ts';
import { pointsOf } from '../../data/memory/cardContents.ts';
import { estimateCostUsd } from '../../models/pricing.ts';
import type { TelemetryEvent } from '../../shared/telemetry.ts';
import type { FoundTopic } from './findTopic.ts';
import type { Gathered } from './gatherCard.ts';
import type { GatherVision } from './gatherFrame.ts';
import type { LiveSurfaceDeps, LiveSurfaceInput } from './liveSurfaceTypes.ts';
import type { SurfaceRun } from './surfaceRun.ts';

type Report = Partial<TelemetryEvent<'live_surface'>>;

/** A run whose gather finished, with a card or without. */
interface FinishedGather {
  readonly input: LiveSurfaceInput;
  readonly deps: LiveSurfaceDeps;
  /**
   * `startedAt` is subtracted from `Date.now()`, so it must be a time in milliseconds from the
   * same clock.
   */
  readonly run: Pick<SurfaceRun, 'runId' | 'startedAt'>;
  readonly found: FoundTopic;
  readonly vision: GatherVision;
  readonly gathered: Gathered;
  /**
   * Passed separately because `gathered.end` may hold a failure instead. The caller has to rule
   * that out first, so nothing here handles a failed run.
   */
  readonly result: ToolRunResult;
}

/** For telemetry: the effort, and whether there was a question or an image, but never its content. */
export function gatherReport(finished: FinishedGather): Report {
  const { input, deps, found, vision, gathered, result } = finished;
  const { usage, numTurns, model } = result;
  // Undefined if the run was about something else, which leaves the topic's fields undefined too.
  const { topic } = found;
  const { rejectedSourceLabels } = gathered;
  // The order matters: a field listed after the two spreads would replace one of the same name
  // from them. Flags are true or undefined, and an empty list of rejected labels becomes undefined
  // as well, so only what happened stands out.
  return {
    numTurns,
    inputTokens: usage.inputTokens,
    outputTokens: usage.outputTokens,
    reasoningTokens: usage.reasoningTokens,
    cacheReadTokens: usage.cacheReadInputTokens,
    cacheCreationTokens: usage.cacheCreationInputTokens,
    estimatedCostUsd: estimateCostUsd(deps.engine.provider, model, usage),
    errorCode: result.errorCode,
    ...found.report,
    ...visionReport(vision),
    rejectedSourceLabels: rejectedSourceLabels.length > 0 ? rejectedSourceLabels : undefined,
    affectsUser: topic?.affectsUser,
    detectMateriality: topic?.materiality,
    directedQuestion: topic?.directedQuestion ? true : undefined,
    captureStartBrief: input.captureStartBrief ? true : undefined,
  };
}

export function visionReport({ frame, skipReason }: GatherVision): Report {
  // Four base64 characters hold three bytes, so 1,000 characters count as 750 bytes. Padding isn't
  // subtracted, which can make the size up to two bytes too high. The last two flags each single
  // out one skip reason and are undefined for the others, never false.
  return {
    visionUsed: frame !== undefined,
    frameBytes: frame && Math.floor((frame.base64.length * 3) / 4),
    visionSkipReason: skipReason,
    visionCacheHit: skipReason === 'unchanged' || undefined,
    visionCapped: skipReason === 'ceiling' || undefined,
  };
}

/** Returns the record that development builds keep, with everything that the model was given. */
export function pumpRecord(finished: FinishedGather): InteractionRecord {
  const { input, deps, run, found, gathered, result } = finished;
  const { card, userPrompt } = gathered;
  // The title comes first, then the card's points; blank ones are dropped later. Without a card
  // the list is empty, so the answer is an empty string and the status is "not_found".
  const texts = card ? [card.title, ...pointsOf(card)] : [];
  // The question is the first of topic, explicit query and directed question that is defined. The
  // latency runs until this call, so the record should be built as soon as the gather ends.
  return buildInteractionRecord({
    surface: 'live_pump',
    runId: run.runId,
    meetingId: deps.meetingId,
    questionText: found.topic?.topic ?? input.explicitQuery ?? input.directedQuestion ?? '',
    answerText: texts.filter((text) => text.trim() !== '').join('\n'),
    groundingStatus: card ? 'grounded' : 'not_found',
    latencyMs: Date.now() - run.startedAt,
    systemPrompt: deps.gatherSystemPrompt,
    userPrompt,
    toolTrace: [],
    ok: true,
    model: result.model,
    provider: deps.engine.provider,
    corpusManifest: {
      warm: {
        architectureMap: Boolean(input.architectureMap),
        projectIdentity: Boolean(input.projectIdentity),
        compactRepoMap: Boolean(deps.sources.compactRepoMap),
      },
    },
  });
}
