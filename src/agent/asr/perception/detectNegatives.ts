import type { TelemetryEvent } from '../../../shared/telemetry.ts';
import { comparableText } from '../comparableText.ts';
import type { FusedDetect } from '../types.ts';

/**
 * Why a window surfaced nothing: no topic came up, one came up that had been dealt with before, or a
 * new one didn't convince the model. Only with these counted can anyone tell how much is missed.
 */
export type DetectNegativeReason =
  | 'true_negative'
  | 'echo_or_already_surfaced'
  | 'below_confidence';

/** What kept a topic of the window from being new. */
export interface DetectDedup {
  /** As the model saw them. */
  readonly alreadySurfacedTitles?: readonly string[] | undefined;
  /** Some of the window's lines only repeated earlier ones. */
  readonly echoSuppressed?: boolean | undefined;
}

/** For a verdict that detected nothing. */
export function classifyDetectNegative(
  { topic = '' }: FusedDetect,
  { alreadySurfacedTitles = [], echoSuppressed = false }: DetectDedup = {},
): DetectNegativeReason {
  if (topic.trim() === '') return echoSuppressed ? 'echo_or_already_surfaced' : 'true_negative';
  return isAmong(topic, alreadySurfacedTitles) ? 'echo_or_already_surfaced' : 'below_confidence';
}

/** Content-free: that there was a topic, never which. */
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

/** A title matches when it holds the topic or the topic holds it. */
function isAmong(topic: string, titles: readonly string[]): boolean {
  const words = comparableText(topic);
  if (words === '') return false;
  return titles
    .map(comparableText)
    .some((title) => title !== '' && (title.includes(words) || words.includes(title)));
}
