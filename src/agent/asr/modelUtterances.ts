import { asRecord, textField } from '../../shared/input.ts';
import { cutText } from '../../shared/text.ts';
import type { AsrUtterance } from './types.ts';
import { LONGEST_WINDOW_MS } from './windowLength.ts';

/** Far above any name; a model that loops in one would push what was said out of the next prompt. */
const MAX_SPEAKER_CHARS = 200;

/** The utterances of a model's answer, as it gave them. Anything but a list reads as none. */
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
 * A model can put a line years away from its window, and even where no date reaches. Such a line takes
 * the time of the one before it, so that it stays in its place.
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
