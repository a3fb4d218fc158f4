import type { TelemetryEvent } from '../../../shared/telemetry.ts';
import { comparableText } from '../comparableText.ts';
import type { FusedDetect } from '../types.ts';

/**
 * Why a window surfaced nothing: there was no topic, the topic had been covered before, or the model
 * wasn't convinced by a new one. Only these counts show how much is missed.
 */
export type DetectNegativeReason =
  | 'true_negative'
  | 'echo_or_already_surfaced'
  | 'below_confidence';

/** What prevented a topic of the window from being new. */
export interface DetectDedup {
  /** As shown to the model. */
  readonly alreadySurfacedTitles?: readonly string[] | undefined;
  /** Whether some of the window's lines only repeated earlier ones. */
  readonly echoSuppressed?: boolean | undefined;
}

/** Returns the reason, for a verdict that detected nothing. */
export function classifyDetectNegative(
  { topic = '' }: FusedDetect,
  { alreadySurfacedTitles = [], echoSuppressed = false }: DetectDedup = {},
): DetectNegativeReason {
  if (topic.trim() === '') return echoSuppressed ? 'echo_or_already_surfaced' : 'true_negative';
  return isAmong(topic, alreadySurfacedTitles) ? 'echo_or_already_surfaced' : 'below_confidence';
}

/** Free of content: it says that there was a topic, but never which. */
export function buildDetectNegativeEvent(
  verdict: FusedDetect,
  dedup?: DetectDedup,
  runId?: string,
): TelemetryEvent {
  const { topic = '', affectsUser, materiality } = verdict;
  return {
    kind: 'detect_negative',
    reason: classifyDetectNegative(verdict, dedup),
    ...(runId ? { runId } : {}),
    ...(topic.trim() === '' ? {} : { topicConsidered: true }),
    ...(affectsUser ? { affectsUser } : {}),
    ...(materiality ? { materiality } : {}),
  };
}

/** A title matches if it contains the topic or the topic contains it. */
function isAmong(topic: string, titles: readonly string[]): boolean {
  const words = comparableText(topic);
  if (words === '') return false;
  return titles
    .map(comparableText)
    .some((title) => title !== '' && (title.includes(words) || words.includes(title)));
}
