import type { TelemetryEvent } from '../../../shared/telemetry.ts';
import type { AsrUtterance } from '../../asr/types.ts';

export type WindowEvent = TelemetryEvent<'live_asr_window'>;

/** What a transcription has cost and found. */
export function transcriptionStats(
  events: readonly WindowEvent[],
  utterances: readonly AsrUtterance[],
) {
  const sum = (valueOf: (event: WindowEvent) => number | undefined) =>
    events.reduce((total, event) => total + (valueOf(event) ?? 0), 0);
  const speakers = new Map<string, number>();
  for (const { speaker } of utterances) {
    const label = speaker || '(blank)';
    speakers.set(label, (speakers.get(label) ?? 0) + 1);
  }
  return {
    windows: events.length,
    okWindows: events.filter(({ ok }) => ok).length,
    totalReasoningTokens: sum(({ reasoningTokens }) => reasoningTokens),
    totalInputTokens: sum(({ inputTokens }) => inputTokens),
    totalOutputTokens: sum(({ outputTokens }) => outputTokens),
    totalCostUsd: Number(sum(({ estimatedCostUsd }) => estimatedCostUsd).toFixed(6)),
    sumAudioSec: Number((sum(({ audioDurationMs }) => audioDurationMs) / 1000).toFixed(1)),
    utteranceCount: utterances.length,
    zarnUtterances: utterances.filter(({ isZarn }) => isZarn).length,
    speakers: Object.fromEntries(speakers),
  };
}
