import { maskedError } from '../../shared/failureText.ts';
import type { LlmComplete } from './contracts.ts';

/**
 * A completion whose client is loaded and made at its first call. Its failures never quote the key:
 * clients do, when it can't stand in a header.
 */
export function lazyComplete(apiKey: string, make: () => Promise<LlmComplete>): LlmComplete {
  let made: Promise<LlmComplete> | undefined;
  return async (call) => {
    try {
      made ??= make();
      const complete = await made;
      return await complete(call);
    } catch (failure) {
      throw maskedError(failure, [apiKey]);
    }
  };
}
