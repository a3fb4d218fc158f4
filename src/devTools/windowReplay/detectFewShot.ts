/*
 * Turns a stronger model's run into examples for the detector's prompt. The reference run's cards
 * give the positive examples and the windows without a card the negative ones; the text of both is
 * cut from the same utterances. The resulting list is then rendered as numbered lines under a
 * fixed heading. Both steps keep the order, so the examples that surfaced something come first.
 */
import { cutText } from '../../shared/text.ts';
import {
  type CardTopic,
  type FusedReplayReport,
  type HeardUtterance,
  REPLAY_WINDOW_MS,
  slotOf,
  windowMsOf,
  windowText,
} from './fusedRuns.ts';

/** How a stronger model judged one window. */
export type DetectExemplar = { readonly transcript: string } & (
  | { readonly detected: false }
  | {
      readonly detected: true;
      readonly topic?: string | undefined;
      readonly materiality?: CardTopic['mat'];
    }
);

interface ExemplarOptions {
  /** For a run whose report doesn't include the length of its windows. */
  readonly windowMs?: number;
  readonly maxDetected?: number;
  readonly maxQuiet?: number;
  readonly maxChars?: number;
}

/** Returns the first windows of a reference run that surfaced something, then the first that didn't. */
export function mineDetectExemplars(
  reference: FusedReplayReport,
  utterances: readonly HeardUtterance[],
  options: ExemplarOptions = {},
): DetectExemplar[] {
  const { maxDetected = 3, maxQuiet = 3, maxChars = 300 } = options;
  const windowMs = windowMsOf(reference, options.windowMs ?? REPLAY_WINDOW_MS);
  const textFrom = (startMs: number) =>
    cutText(
      windowText(utterances, startMs, windowMs, { unnamedSpeaker: '?', separator: ' ' }),
      maxChars,
    );

  const detected: DetectExemplar[] = [];
  for (const { t, topic, mat } of reference.cardTopics) {
    if (detected.length >= maxDetected) break;
    // Cards hold their start in seconds, utterances in milliseconds. A window without speech gives
    // an empty text, so it's skipped and doesn't use up a place.
    const transcript = textFrom(t * 1000);
    if (transcript) detected.push({ transcript, detected: true, topic, materiality: mat });
  }
  // Holds the windows of all cards, including those beyond `maxDetected`, so that a window that
  // surfaced something can't pass as a quiet example. With windows of 20 s, a card at 40 s takes
  // slot 2.
  const surfaced = new Set(reference.cardTopics.map((card) => slotOf(card, windowMs)));
  const quiet: DetectExemplar[] = [];
  for (let slot = 0; slot < reference.windows && quiet.length < maxQuiet; slot += 1) {
    const transcript = surfaced.has(slot) ? '' : textFrom(slot * windowMs);
    if (transcript) quiet.push({ transcript, detected: false });
  }
  return [...detected, ...quiet];
}

const HEADING =
  'REFERENCE EXAMPLES — how a sharper model made the JOB-2 detect decision on past windows. Decide the same way: do not surface greetings, people just joining, or routine status with nothing to decide; do surface real decisions, disagreements and concrete issues; and rate materiality honestly, not everything as high.';

/** Returns the text to put after the system prompt. Empty without examples. */
export function renderDetectExemplars(exemplars: readonly DetectExemplar[]): string {
  // A heading alone would announce examples that don't follow.
  if (exemplars.length === 0) return '';
  const lines = exemplars.map((one, index) => {
    const decision = one.detected
      ? `detected: true · "${one.topic ?? ''}" (materiality ${one.materiality ?? 'medium'})`
      : 'detected: false';
    return `${index + 1}. Window transcript: "${one.transcript}" → ${decision}`;
  });
  return [HEADING, ...lines].join('\n');
}
