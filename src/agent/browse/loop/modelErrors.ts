/** `safety`: the filter refused a picture of the page, as it does now and then with ordinary ones. */
export type InteractionErrorKind = 'safety' | 'transient' | 'fatal';

/** A connection that breaks in the middle of an answer leaves an unterminated one. */
const TRANSIENT =
  /connection error|fetch failed|ECONNRESET|ETIMEDOUT|ENOTFOUND|socket hang up|terminated|end of JSON|timed? ?out|\b(?:429|500|502|503|504)\b|RESOURCE_EXHAUSTED|UNAVAILABLE|overloaded/i;

export function classifyInteractionError(message: string): InteractionErrorKind {
  if (/safety violations/i.test(message)) return 'safety';
  return TRANSIENT.test(message) ? 'transient' : 'fatal';
}

const MAX_RETRIES = 3;

/** How long to wait before the retry of that number, counted from 0; -1 to give up. */
export function retryDelayMs(kind: InteractionErrorKind, attempt: number): number {
  if (kind === 'fatal' || attempt >= MAX_RETRIES) return -1;
  return kind === 'safety' ? 1_000 : 2_000 * 2 ** attempt;
}
