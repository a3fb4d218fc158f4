import { setTimeout as wait } from 'node:timers/promises';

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

/** How long a vendor's client waits for an answer, minus a margin. */
const RETRY_WITHIN_MS = 540_000;

interface TransientRetryOptions {
  /** Attempts after the first one. Defaults to 2. */
  retries?: number;
  /**
   * The delay before the first retry. Defaults to 300 ms; before the n-th retry it is n times as long.
   */
  delayMs?: number;
  /** Called before the delay, with the number of the retry, starting at 1. */
  onRetry?: (retry: number, failure: unknown) => void;
  /** Which failures are worth another attempt. Defaults to those of the network. */
  isTransient?: (failure: unknown) => boolean;
  sleep?: (ms: number) => Promise<unknown>;
}

/**
 * Repeats a call whose connection failed. Only for calls that have no effect before their response
 * arrives. Any other failure, and the last one, is thrown unchanged. So is a failure after a call's
 * entire timeout, because nobody waits for three of those.
 */
export async function withTransientRetry<T>(
  operation: () => Promise<T>,
  options: TransientRetryOptions = {},
): Promise<T> {
  const { retries = 2, delayMs = 300, onRetry, sleep = wait } = options;
  const { isTransient = isTransientNetworkError } = options;
  const startedAt = performance.now();
  for (let retry = 1; ; retry += 1) {
    try {
      return await operation();
    } catch (failure) {
      const isLate = performance.now() - startedAt > RETRY_WITHIN_MS;
      if (retry > retries || isLate || !isTransient(failure)) throw failure;
      onRetry?.(retry, failure);
      if (delayMs > 0) await sleep(delayMs * retry);
    }
  }
}
