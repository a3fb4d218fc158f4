import { maskedError } from '../../shared/failureText.ts';
import { askUntilAnswered } from './askUntilAnswered.ts';
import type { LlmComplete } from './contracts.ts';
import { type AskOnce, retryCutOffAnswers } from './retryCutOffAnswers.ts';

/**
 * Returns a completion function whose client is loaded with the first call. It retries if the
 * connection breaks or the vendor refuses for now, because a short outage must not cost a meeting its
 * analysis. Its errors never quote the key, which clients do if it can't be sent in a header.
 */
export function lazyComplete(apiKey: string, make: () => Promise<AskOnce>): LlmComplete {
  let made: Promise<AskOnce> | undefined;
  const complete = retryCutOffAnswers(async (call) => {
    made ??= make();
    const ask = await made;
    return await askUntilAnswered(() => ask(call), { patience: call.patience });
  });
  return async (call) => {
    try {
      return await complete(call);
    } catch (failure) {
      throw maskedError(failure, [apiKey]);
    }
  };
}
