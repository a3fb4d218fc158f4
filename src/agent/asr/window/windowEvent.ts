/*
 * Flattens one window's run into a single telemetry event. What was heard comes from `result`,
 * while tokens and cost come from `spent`, so a failed window can still report what it cost. Facts
 * about the frame and the audio are read from the window itself and are there even without a
 * result.
 */
import type { TelemetryEvent } from '../../../shared/telemetry.ts';
import { countTileLabels } from '../roster/tileNames.ts';
import type { AsrWindowInput, AsrWindowResult } from '../types.ts';
import { decodeJpegMeta, decodeWavMeta } from './mediaHeaders.ts';

interface WindowRun {
  readonly window: AsrWindowInput & { readonly frameCadenceReason?: string | undefined };
  readonly runId?: string | undefined;
  readonly model: string;
  readonly durationMs: number;
  /** Undefined if the window has no transcript. */
  readonly result?: AsrWindowResult | undefined;
  /** An unreadable answer still costs money. */
  readonly spent?: Pick<AsrWindowResult, 'usage' | 'estimatedCostUsd'> | undefined;
}

/** Describes one window in numbers. Fields without a value are left out of the event file. */
export function buildWindowEvent({
  window,
  runId,
  model,
  durationMs,
  result,
  spent,
}: WindowRun): TelemetryEvent {
  // Decoded so that `frameBytes` counts the bytes of the image, not the longer base64 text.
  // Without a frame this is undefined, and the size, age and tile label fields all drop out with
  // it.
  const frame = window.frameJpegBase64 ? Buffer.from(window.frameJpegBase64, 'base64') : undefined;
  const { detect, tileNames } = result ?? {};
  const { usage, estimatedCostUsd } = spent ?? {};
  // A verdict that found nothing still sets `fused` and `topicDetected`, but its `affectsUser` and
  // `materiality` aren't reported.
  const found = detect?.detected ? detect : undefined;
  // Cached, reasoning and audio token counts of 0 become undefined, whereas 0 input or output
  // tokens stay in the event as 0.
  return {
    kind: 'live_asr_window',
    runId: runId || undefined,
    ok: result !== undefined,
    utteranceCount: result?.utterances.length ?? 0,
    durationMs,
    frameBytes: frame?.length,
    ...(frame && decodeJpegMeta(frame)),
    frameCadenceReason: window.frameCadenceReason || undefined,
    ...(frame && tileLabelCounts(tileNames)),
    frameAgeMs: frame && window.frameAgeMs,
    ...decodeWavMeta(window.audioWavBase64),
    ...result?.channelHealth,
    model,
    inputTokens: usage?.inputTokens,
    outputTokens: usage?.outputTokens,
    cachedTokens: usage?.cacheReadInputTokens || undefined,
    reasoningTokens: usage?.reasoningTokens || undefined,
    audioInputTokens: usage?.audioInputTokens || undefined,
    estimatedCostUsd,
    fused: detect && true,
    topicDetected: detect?.detected,
    detectAffectsUser: found?.affectsUser,
    detectMateriality: found?.materiality,
    errorCode: result ? undefined : 'ASR_ERROR',
  };
}

/**
 * Called only if there is a frame, so an event without these counts differs from one whose frame
 * showed no labels.
 */
function tileLabelCounts(tileNames: readonly string[] | undefined): object {
  const { labels, usable } = countTileLabels(tileNames);
  return { visionTileLabels: labels, visionTileLabelsUsable: usable };
}
