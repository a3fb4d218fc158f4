import { failureText } from './failureText.ts';

const TRANSIENT =
  /fetch failed|socket hang up|network error|timed out|timeout|terminated|connection (?:reset|refused|closed)|econnreset|econnrefused|etimedout|enotfound|eai_again|epipe|\bund_err/i;

/**
 * Returns whether the failure, or its direct cause, means that no response arrived over the network.
 */
export function isTransientNetworkError(failure: unknown): boolean {
  if (TRANSIENT.test(failureText(failure))) return true;
  const cause = failure instanceof Error ? failure.cause : undefined;
  return cause !== undefined && TRANSIENT.test(failureText(cause));
}
