import { setTimeout as wait } from 'node:timers/promises';

import { failureText } from '../../shared/failureText.ts';
import { type ClassedError, type FailureClass, failureClassOf } from '../../shared/llmErrors.ts';

/** The vendor refuses the request for now, and may accept the same one in a moment. */
const REFUSED_FOR_NOW: readonly FailureClass[] = ['RATE_LIMIT', 'OVERLOADED', 'SERVER'];

/**
 * How often a request may be sent again, and how long it may wait in total. Without a word from the
 * vendor, the waits start at half a second and double.
 */
export const PATIENCE = {
  /** A live meeting has moved on by then. */
  seconds: { retries: 4, waitMs: 10_000 },
  /** Somebody is waiting, but usually for something that has been paid for in part. */
  minute: { retries: 4, waitMs: 80_000 },
  /** Nobody is waiting yet. */
  minutes: { retries: 7, waitMs: 300_000 },
} as const;

export type Patience = keyof typeof PATIENCE;

const FIRST_DELAY_MS = 500;
/** Without a connection, the engineer should know soon. */
export const MAX_NETWORK_RETRIES = 2;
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
 * those.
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
  const startedAt = performance.now();
  const { retries, waitMs } = PATIENCE[patience];
  let leftMs = waitMs;
  for (let retry = 1; ; retry += 1) {
    try {
      return await ask();
    } catch (thrown) {
      const failure: ClassedError = normalise(thrown);
      const isWorthIt =
        failureClassOf(failure) === 'NETWORK'
          ? retry <= MAX_NETWORK_RETRIES && performance.now() - startedAt < RETRY_WITHIN_MS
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
