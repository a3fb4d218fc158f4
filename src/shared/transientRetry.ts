import { setTimeout as wait } from 'node:timers/promises';

import { failureText } from './failureText.ts';

const TRANSIENT =
  /fetch failed|socket hang up|network error|timed out|timeout|terminated|connection (?:reset|refused|closed)|econnreset|econnrefused|etimedout|enotfound|eai_again|epipe|und_err/i;

/** Whether the failure, or its direct cause, says that no response came over the network. */
export function isTransientNetworkError(failure: unknown): boolean {
  if (TRANSIENT.test(failureText(failure))) return true;
  const cause = failure instanceof Error ? failure.cause : undefined;
  return cause !== undefined && TRANSIENT.test(failureText(cause));
}

export interface TransientRetryOptions {
  /** Attempts after the first one, 2 unless given. */
  retries?: number;
  /** Wait before the first retry, 300 ms unless given; the n-th waits n times as long. */
  delayMs?: number;
  /** Told the number of the retry, from 1, before the wait. */
  onRetry?: (retry: number, failure: unknown) => void;
  sleep?: (ms: number) => Promise<unknown>;
}

/**
 * Repeats a call whose connection failed. Only for calls that do nothing before their response is
 * there. Every other failure, and the last one, is thrown on unchanged.
 */
export async function withTransientRetry<T>(
  operation: () => Promise<T>,
  { retries = 2, delayMs = 300, onRetry, sleep = wait }: TransientRetryOptions = {},
): Promise<T> {
  for (let retry = 1; ; retry += 1) {
    try {
      return await operation();
    } catch (failure) {
      if (retry > retries || !isTransientNetworkError(failure)) throw failure;
      onRetry?.(retry, failure);
      if (delayMs > 0) await sleep(delayMs * retry);
    }
  }
}
