/*
 * Settles what a run is about before anything is gathered. A topic that came with the run is taken
 * first, then any other subject ends the search, and only a run with neither pays for a model call
 * on its window. That call's verdict is compared with what the meeting already knows, so a
 * detected topic can still end as nothing. The usage of the call travels back in the report next
 * to the outcome.
 */
import { completeWithFallback } from '../../core/providers/modelFallback.ts';
import { normalizeSurfacedRefs } from '../../data/prompts/surfacedRefs.ts';
import { type ToolLoopUsage, estimateCostUsd, sumOfUsage } from '../../models/pricing.ts';
import { errorText } from '../../shared/errors.ts';
import type { TelemetryEvent } from '../../shared/telemetry.ts';
import { cutText } from '../../shared/text.ts';
import { debugLine } from './debugLine.ts';
import { createDetectComplete } from './detectComplete.ts';
import { detectSurfacingTopic } from './detectTopic.ts';
import { newTopicIn } from './knownTopics.ts';
import type { LiveSurfaceDeps, LiveSurfaceInput } from './liveSurfaceTypes.ts';
import { readSurfacingTopic, type SurfacingTopic } from './surfacingTopic.ts';

type DetectDeps = Pick<
  LiveSurfaceDeps,
  'engine' | 'detectModel' | 'detectSystemPrompt' | 'telemetry' | 'foundTopics'
>;

/**
 * Has three outcomes: a topic, `isNothing`, or neither of the two when the run has another
 * subject. Callers must tell the last two apart, since both lack a topic.
 */
export interface FoundTopic {
  /** Undefined for a run about something else. */
  readonly topic?: SurfacingTopic | undefined;
  /** The window was examined, and nothing in it deserves a card. */
  readonly isNothing?: boolean;
  readonly report: Pick<
    TelemetryEvent<'live_surface'>,
    'fusedDetect' | 'detectInputTokens' | 'detectOutputTokens' | 'detectCostUsd'
  >;
}

/**
 * Finds the run's topic. If the run comes without a topic or any other subject, makes a cheap call to
 * look for one in its window; rejects if that call fails.
 */
export async function findTopic(input: LiveSurfaceInput, deps: DetectDeps): Promise<FoundTopic> {
  const topic = readSurfacingTopic(input.precomputedDetect);
  // Takes precedence even over an explicit query, and isn't compared with the known topics here.
  if (topic) return { topic, report: { fusedDetect: true } };
  // A query of nothing but spaces doesn't count as a subject, so such a run still examines its
  // window.
  const hasSubject =
    input.explicitQuery?.trim() || input.screenChangeTriggered || input.captureStartBrief;
  return hasSubject ? { report: {} } : await detect(input, deps);
}

async function detect(
  { transcriptWindow, alreadySurfacedTitles }: LiveSurfaceInput,
  { engine, detectModel, detectSystemPrompt, telemetry, foundTopics }: DetectDeps,
): Promise<FoundTopic> {
  const { provider, apiKey, googleClient } = engine;
  const cards = normalizeSurfacedRefs(alreadySurfacedTitles);
  // Used twice: the prompt includes this list, and `newTopicIn` checks the verdict against it,
  // because the model may name a known topic all the same. Without `foundTopics`, only the page's
  // cards count.
  const known = foundTopics?.addTo(cards, transcriptWindow) ?? cards;
  const snippet = JSON.stringify(cutText(transcriptWindow, 220));
  debugLine(`INPUT len=${transcriptWindow.length} titles=${known.length} snippet=${snippet}`);
  let usage: ToolLoopUsage | undefined;
  try {
    // Adds up instead of overwriting, since a fallback to another model can mean more than one
    // request. It stays undefined if no request reports its usage, and the report is then empty.
    const onUsage = (request: ToolLoopUsage): void => void (usage = sumOfUsage(usage, request));
    const complete = completeWithFallback(
      (model) => createDetectComplete(provider, apiKey, model, onUsage, googleClient),
      { role: 'surfacingDetect', model: detectModel, provider, telemetry },
    );
    const verdict = await detectSurfacingTopic(
      { transcriptWindow, alreadySurfacedTitles: known },
      { complete, systemPrompt: detectSystemPrompt },
    );
    const materiality = verdict.detected ? verdict.materiality : '-';
    // A rejected verdict can still name the topic that was considered. The log shows that name,
    // but the result leaves it out.
    const named = JSON.stringify(verdict.topic ?? '');
    debugLine(`DETECT detected=${verdict.detected} materiality=${materiality} topic=${named}`);
    // Returns undefined if all of the verdict is known, for example a question that was asked once
    // and has its card. The run then ends with `isNothing`, just as if nothing had been detected.
    const topic = verdict.detected ? newTopicIn(verdict, transcriptWindow, known) : undefined;
    const report = usage && {
      detectInputTokens: usage.inputTokens,
      detectOutputTokens: usage.outputTokens,
      detectCostUsd: estimateCostUsd(provider, detectModel, usage),
    };
    return {
      ...(topic ? { topic } : { isNothing: true }),
      report: { ...report },
    };
  } catch (failure) {
    // Only logs the failure and passes it on: returning `isNothing` here would claim that the
    // window had been examined.
    debugLine(`detect threw: ${cutText(errorText(failure), 200)}`);
    throw failure;
  }
}
