import { failureText, maskedError } from '../../shared/failureText.ts';
import { isTransientNetworkError, withTransientRetry } from '../../shared/transientRetry.ts';
import type { LlmComplete } from './contracts.ts';

/**
 * A completion whose client is loaded and made at its first call. It is tried again when the
 * connection breaks or the vendor is in trouble: one such moment must not cost a meeting its
 * analysis. Its failures never quote the key: clients do, when it can't stand in a header.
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

/** Every vendor's failure begins with its HTTP status once there was one. */
function isTransient(failure: unknown): boolean {
  return isTransientNetworkError(failure) || /^5\d\d\b/.test(failureText(failure));
}
