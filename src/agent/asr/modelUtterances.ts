import { asRecord, textField } from '../../shared/input.ts';
import type { AsrUtterance } from './types.ts';

/** The utterances of a model's answer, as it gave them. Anything but a list reads as none. */
export function readUtterances(value: unknown, windowStartMs: number): AsrUtterance[] {
  if (!Array.isArray(value)) return [];
  return value.map((item) => {
    const { isSelf, offsetMs } = asRecord(item);
    return {
      speaker: textField(item, 'speaker') ?? '',
      text: textField(item, 'text') ?? '',
      isZarn: isSelf === true,
      // JSON can hold a number that only fits as infinity, which is no time at all.
      tsMs: windowStartMs + (Number.isFinite(offsetMs) ? (offsetMs as number) : 0),
    };
  });
}
