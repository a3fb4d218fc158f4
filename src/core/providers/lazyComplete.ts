import { failureText, maskedError } from '../../shared/failureText.ts';
import { isTransientNetworkError, withTransientRetry } from '../../shared/transientRetry.ts';
import type { LlmComplete } from './contracts.ts';

/**
 * Returns a completion function whose client is loaded with the first call. It retries if the
 * connection breaks or the vendor has problems, because a short outage must not cost a meeting its
 * analysis. Its errors never quote the key, which clients do if it can't be sent in a header.
 */
export function lazyComplete(apiKey: string, make: () => Promise<LlmComplete>): LlmComplete {
  let made: Promise<LlmComplete> | undefined;
  return async (call) => {
    try {
      made ??= make();
      const complete = await made;
      return await withTransientRetry(() => complete(call), { isTransient });
    } catch (failure) {
      throw maskedError(failure, [apiKey]);
    }
  };
}

/** Every vendor's error message starts with the HTTP status if there was one. */
function isTransient(failure: unknown): boolean {
  return isTransientNetworkError(failure) || /^5\d\d\b/.test(failureText(failure));
}
