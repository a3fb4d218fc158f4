/*
 * Sums up a transcription from two sources: the telemetry of its windows gives counts, tokens,
 * cost and audio length, the utterances give what was heard. Without any events the totals are 0.
 */
import { roundTo } from '../../../shared/figures.ts';
import type { TelemetryEvent } from '../../../shared/telemetry.ts';
import type { AsrUtterance } from '../../asr/types.ts';
import { countSpeakers } from '../windowReplay/fusedReport.ts';

export type WindowEvent = TelemetryEvent<'live_asr_window'>;

/** What a transcription has cost and found. */
export function transcriptionStats(
  events: readonly WindowEvent[],
  utterances: readonly AsrUtterance[],
) {
  // A figure that an event lacks counts as 0, so a total may be too low without showing it.
  const sum = (valueOf: (event: WindowEvent) => number | undefined) =>
    events.reduce((total, event) => total + (valueOf(event) ?? 0), 0);
  // Rounding comes after the summing, so small costs aren't lost one by one.
  return {
    windows: events.length,
    okWindows: events.filter(({ ok }) => ok).length,
    totalReasoningTokens: sum(({ reasoningTokens }) => reasoningTokens),
    totalInputTokens: sum(({ inputTokens }) => inputTokens),
    totalOutputTokens: sum(({ outputTokens }) => outputTokens),
    totalCostUsd: roundTo(
      sum(({ estimatedCostUsd }) => estimatedCostUsd),
      6,
    ),
    sumAudioSec: roundTo(sum(({ audioDurationMs }) => audioDurationMs) / 1000, 1),
    utteranceCount: utterances.length,
    zarnUtterances: utterances.filter(({ isZarn }) => isZarn).length,
    speakers: countSpeakers(utterances),
  };
}
