import { setTimeout as wait } from 'node:timers/promises';

import { failureText } from './failureText.ts';

const TRANSIENT =
  /fetch failed|socket hang up|network error|timed out|timeout|terminated|connection (?:reset|refused|closed)|econnreset|econnrefused|etimedout|enotfound|eai_again|epipe|\bund_err/i;

/** Whether the failure, or its direct cause, says that no response came over the network. */
export function isTransientNetworkError(failure: unknown): boolean {
  if (TRANSIENT.test(failureText(failure))) return true;
  const cause = failure instanceof Error ? failure.cause : undefined;
  return cause !== undefined && TRANSIENT.test(failureText(cause));
}

/** What a vendor's client waits for an answer, less a margin. */
const RETRY_WITHIN_MS = 540_000;

export interface TransientRetryOptions {
  /** Attempts after the first one, 2 unless given. */
  retries?: number;
  /** Wait before the first retry, 300 ms unless given; the n-th waits n times as long. */
  delayMs?: number;
  /** Told the number of the retry, from 1, before the wait. */
  onRetry?: (retry: number, failure: unknown) => void;
  /** Which failures are worth another attempt: those of the network unless given. */
  isTransient?: (failure: unknown) => boolean;
  sleep?: (ms: number) => Promise<unknown>;
}

/**
 * Repeats a call whose connection failed. Only for calls that do nothing before their response is
 * there. Every other failure, and the last one, is thrown on unchanged, and so is one that came when
 * a call's whole time-out was used up: nobody waits for three of these.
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
