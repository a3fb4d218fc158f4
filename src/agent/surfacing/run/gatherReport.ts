/*
 * Turns the outcome of a gather into plain data for two readers. Telemetry gets small fields about
 * the screen and the model run, which the caller spreads into one event; the interactions dump
 * gets a fuller record with the prompts and the card's text. pumpRecord measures latency up to the
 * moment it is called, so call it right after the gather, before slower work such as storing the
 * card.
 */
import type { TelemetryEvent } from '../../../shared/telemetry.ts';
import { buildInteractionRecord, type InteractionRecord } from '../../hub/interactionRecord.ts';
import { estimateCostUsd } from '../../providers/pricing.ts';
import type { ProviderId } from '../../providers/providerIds.ts';
import type { ToolRunResult } from '../../run/toolRun.ts';
import type { SurfacingCardPayload } from '../cardPayload.ts';
import type { GatherVision } from '../gather/gatherFrame.ts';

/** What telemetry is told of the screen: whether it was seen, never what it showed. */
export function visionReport({ frame, skipReason }: GatherVision) {
  // Four base64 characters carry three bytes, so 8 characters count as 6. Padding isn't
  // subtracted, which can make the figure up to two bytes too high. The cache and cap flags are
  // true or undefined, not false.
  return {
    visionUsed: frame !== undefined,
    frameBytes: frame && Math.floor((frame.base64.length * 3) / 4),
    visionSkipReason: skipReason,
    visionCacheHit: skipReason === 'unchanged' || undefined,
    visionCapped: skipReason === 'ceiling' || undefined,
  } satisfies Partial<TelemetryEvent<'live_surface'>>;
}

export function runReport(provider: ProviderId, { numTurns, usage, model }: ToolRunResult) {
  return {
    numTurns,
    inputTokens: usage.inputTokens,
    outputTokens: usage.outputTokens,
    reasoningTokens: usage.reasoningTokens,
    cacheReadTokens: usage.cacheReadInputTokens,
    cacheCreationTokens: usage.cacheCreationInputTokens,
    estimatedCostUsd: estimateCostUsd(provider, model, usage),
  } satisfies Partial<TelemetryEvent<'live_surface'>>;
}

/** The record that development builds keep of a gather, with all that the model was given. */
export function pumpRecord({
  card,
  startedAt,
  ...run
}: Pick<
  InteractionRecord,
  | 'runId'
  | 'meetingId'
  | 'questionText'
  | 'systemPrompt'
  | 'userPrompt'
  | 'model'
  | 'provider'
  | 'corpusManifest'
> & {
  readonly card: SurfacingCardPayload | undefined;
  readonly startedAt: number;
}): InteractionRecord {
  // The title comes first, then the items of the sections in their order. Blank ones are dropped
  // below, so they leave no empty lines.
  const texts = card ? [card.title, ...card.sections.flatMap(({ items }) => items)] : [];
  return buildInteractionRecord({
    surface: 'live_pump',
    answerText: texts.filter((text) => text.trim() !== '').join('\n'),
    groundingStatus: card ? 'grounded' : 'not_found',
    latencyMs: Date.now() - startedAt,
    toolTrace: [],
    ok: true,
    ...run,
  });
}
