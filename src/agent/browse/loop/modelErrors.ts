/**
 * `safety`: the filter refused a screenshot of the page, which sometimes happens with ordinary pages
 * too.
 */
export type InteractionErrorKind = 'safety' | 'transient' | 'fatal';

/** If the connection breaks in the middle of an answer, the JSON ends early. */
const TRANSIENT =
  /connection error|fetch failed|ECONNRESET|ETIMEDOUT|ENOTFOUND|socket hang up|terminated|end of JSON|timed? ?out|\b(?:429|500|502|503|504)\b|RESOURCE_EXHAUSTED|UNAVAILABLE|overloaded/i;

export function classifyInteractionError(message: string): InteractionErrorKind {
  if (/safety violations/i.test(message)) return 'safety';
  return TRANSIENT.test(message) ? 'transient' : 'fatal';
}

const MAX_RETRIES = 3;

/** Returns how long to wait before that retry, counted from 0, or -1 to give up. */
export function retryDelayMs(kind: InteractionErrorKind, attempt: number): number {
  if (kind === 'fatal' || attempt >= MAX_RETRIES) return -1;
  return kind === 'safety' ? 1_000 : 2_000 * 2 ** attempt;
}
