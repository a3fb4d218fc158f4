import { failureText, maskedError } from '../../shared/failureText.ts';
import { isTransientNetworkError, withTransientRetry } from '../../shared/transientRetry.ts';
import type { LlmComplete } from './contracts.ts';
import { type AskOnce, retryCutOffAnswers } from './retryCutOffAnswers.ts';

/**
 * Returns a completion function whose client is loaded with the first call. It retries if the
 * connection breaks or the vendor has problems, because a short outage must not cost a meeting its
 * analysis. Its errors never quote the key, which clients do if it can't be sent in a header.
 */
export function lazyComplete(apiKey: string, make: () => Promise<AskOnce>): LlmComplete {
  let made: Promise<AskOnce> | undefined;
  const complete = retryCutOffAnswers(async (call) => {
    made ??= make();
    const ask = await made;
    return await withTransientRetry(() => ask(call), { isTransient });
  });
  return async (call) => {
    try {
      return await complete(call);
    } catch (failure) {
      throw maskedError(failure, [apiKey]);
    }
  };
}

/** Every vendor's error message starts with the HTTP status if there was one. */
function isTransient(failure: unknown): boolean {
  return isTransientNetworkError(failure) || /^5\d\d\b/.test(failureText(failure));
}
