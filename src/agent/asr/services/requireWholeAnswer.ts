import { parseJson } from '../../../shared/input.ts';
import { withClass } from '../../../shared/llmErrors.ts';

/**
 * A model that loops reaches its output limit, and a vendor's filter can stop an answer halfway. Half a
 * JSON text would look like a window in which nobody spoke. The same audio would end like this again.
 */
export function requireWholeAnswer(text: string | undefined, ending: unknown): string | undefined {
  const isInterrupted = typeof ending === 'string' && ending.toLowerCase() !== 'stop';
  if (isInterrupted && parseJson(text ?? '') === undefined) {
    throw withClass(new Error(`the answer was cut off (${ending})`), 'REFUSED');
  }
  return text;
}
