import { parseJson } from '../../../shared/input.ts';

/**
 * A model that loops runs into its limit, and a vendor's filter can stop an answer midway. Half of a
 * JSON text would pass for a window in which nobody spoke.
 */
export function wholeAnswer(text: string | undefined, ending: unknown): string | undefined {
  const isBrokenOff = typeof ending === 'string' && ending.toLowerCase() !== 'stop';
  if (isBrokenOff && parseJson(text ?? '') === undefined) {
    throw new Error(`the answer was broken off (${ending})`);
  }
  return text;
}
