import { asRecord, textField } from '../../shared/input.ts';
import { cutText } from '../../shared/text.ts';
import type { AsrUtterance } from './types.ts';
import { LONGEST_WINDOW_MS } from './windowLength.ts';

/**
 * Far longer than any name. If a model looped in one, it would push what was said out of the next
 * prompt.
 */
const MAX_SPEAKER_CHARS = 200;

/** Reads the utterances of a model's answer. Anything that isn't a list counts as empty. */
export function readUtterances(value: unknown, windowStartMs: number): AsrUtterance[] {
  if (!Array.isArray(value)) return [];
  const utterances = value.map((item) => {
    const { isSelf, offsetMs } = asRecord(item);
    return {
      speaker: cutText(textField(item, 'speaker') ?? '', MAX_SPEAKER_CHARS),
      text: textField(item, 'text') ?? '',
      isZarn: isSelf === true,
      tsMs: windowStartMs + (typeof offsetMs === 'number' ? offsetMs : 0),
    };
  });
  return withinWindow(utterances, windowStartMs);
}

/**
 * A model can date a line years away from its window, or outside the valid range. Such a line gets the
 * time of the line before it, which keeps it in its place.
 */
export function withinWindow(
  utterances: readonly AsrUtterance[],
  windowStartMs: number,
): AsrUtterance[] {
  let latestMs = windowStartMs;
  return utterances.map((utterance) => {
    const isNear = Math.abs(utterance.tsMs - windowStartMs) <= LONGEST_WINDOW_MS;
    if (isNear) latestMs = utterance.tsMs;
    return isNear ? utterance : { ...utterance, tsMs: latestMs };
  });
}
