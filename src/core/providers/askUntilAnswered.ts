import { setTimeout as wait } from 'node:timers/promises';

import { failureText } from '../../shared/failureText.ts';
import { type ClassedError, type FailureClass, failureClassOf } from '../../shared/llmErrors.ts';

/** The vendor refuses the request for now, and may accept the same one in a moment. */
const REFUSED_FOR_NOW: readonly FailureClass[] = ['RATE_LIMIT', 'OVERLOADED', 'SERVER'];

/** Without a connection, the engineer should know soon. */
export const MAX_NETWORK_RETRIES = 2;

/**
 * How often a request may be sent again, how often of that in a row without a connection, and how long it
 * may wait in total. Without a word from the vendor, the waits start at half a second and double.
 */
export const PATIENCE = {
  /** A live meeting has moved on by then. */
  seconds: { retries: 4, offline: MAX_NETWORK_RETRIES, waitMs: 10_000 },
  /** Somebody is waiting, but usually for something that has been paid for in part. */
  minute: { retries: 4, offline: MAX_NETWORK_RETRIES, waitMs: 80_000 },
  /** Nobody is waiting yet. */
  minutes: { retries: 7, offline: MAX_NETWORK_RETRIES, waitMs: 300_000 },
  /** Hours of work would be lost, so it outlasts a change of the network: that may take a minute. */
  reconnect: { retries: 7, offline: 7, waitMs: 80_000 },
} as const;

export type Patience = keyof typeof PATIENCE;

const FIRST_DELAY_MS = 500;
/** How long a vendor's client waits for an answer, minus a margin. */
const RETRY_WITHIN_MS = 540_000;

interface AskingOptions {
  /** Defaults to seconds. */
  readonly patience?: Patience | undefined;
  /** Ends the wait. */
  readonly signal?: AbortSignal | undefined;
  /** Makes each wait, for example so that it doesn't count towards a time limit. */
  readonly makeWait?: ((wait: () => Promise<void>) => Promise<void>) | undefined;
  /** Called before each wait, with the number of the retry, starting at 1. */
  readonly onRetry?: ((retry: number, failure: Error) => void) | undefined;
  /** Adds the class to what `ask` throws. */
  readonly normalise?: ((failure: unknown) => Error) | undefined;
}

/**
 * Sends a request again if the vendor refused it for now or the connection failed. Only for requests that
 * have no effect before their answer arrives. If the vendor says how long to wait, that holds, and if
 * that is too long, the request fails immediately. Any other failure, and the last one, is thrown
 * unchanged. So is a broken connection after a call's entire timeout, because nobody waits for three of
 * those. For `reconnect`, the time only begins with the first failure: the computer may have slept.
 *
 * The vendors' clients have their own retries off. Only two others repeat what was refused: the agent SDK's
 * process, and the browser agent, which may have to replace a picture first.
 */
export async function askUntilAnswered<Answer>(
  ask: () => Promise<Answer>,
  {
    patience = 'seconds',
    signal,
    makeWait = (pause) => pause(),
    onRetry,
    normalise = toError,
  }: AskingOptions = {},
): Promise<Answer> {
  const { retries, offline, waitMs } = PATIENCE[patience];
  let leftMs = waitMs;
  /** Since when, and how often in a row, there has been no connection. */
  let outage: { readonly since: number; readonly failures: number } | undefined;
  for (let retry = 1; ; retry += 1) {
    const askedAt = performance.now();
    try {
      return await ask();
    } catch (thrown) {
      const failure: ClassedError = normalise(thrown);
      const start = patience === 'reconnect' ? performance.now() : askedAt;
      const { since, failures } = outage ?? { since: start, failures: 0 };
      const isOffline = failureClassOf(failure) === 'NETWORK';
      outage = isOffline ? { since, failures: failures + 1 } : undefined;
      const isWorthIt = isOffline
        ? failures < offline && performance.now() - since < RETRY_WITHIN_MS
        : REFUSED_FOR_NOW.includes(failureClassOf(failure));
      if (retry > retries || !isWorthIt) throw thrown;
      const { retryAfterMs = 0 } = failure;
      const delayMs = spread(Math.max(retryAfterMs, FIRST_DELAY_MS * 2 ** (retry - 1)));
      leftMs -= delayMs;
      if (leftMs < 0) throw thrown;
      onRetry?.(retry, failure);
      await makeWait(() => wait(delayMs, undefined, { signal }));
    }
  }
}

const toError = (failure: unknown): Error =>
  failure instanceof Error ? failure : new Error(failureText(failure));

/** Requests that were refused together must not return together. */
const spread = (ms: number): number => ms * (1 + Math.random() / 4);
