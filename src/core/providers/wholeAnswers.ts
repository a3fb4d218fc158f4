import type { CompletionCall, LlmComplete } from './contracts.ts';
import { BrokeOff } from './noAnswer.ts';

/** Makes a single request. */
export type AskOnce = (call: CompletionCall) => Promise<{
  readonly text: string;
  /** The reply ended at the limit for output tokens. */
  readonly isCutOff: boolean;
}>;

/**
 * Returns a completion function that never returns half an answer. A reply that ended at its limit is
 * requested once more without one: some vendors count the model's thinking too, which may leave no room
 * for the answer.
 */
export function wholeAnswers(ask: AskOnce): LlmComplete {
  return async (call) => {
    const reply = await ask(call);
    const { usedChars = Infinity } = call;
    if (!reply.isCutOff || reply.text.trim().length >= usedChars) return reply.text;
    const unlimited = await ask({ ...call, maxTokens: Infinity });
    if (unlimited.isCutOff) throw new BrokeOff('max_tokens');
    return unlimited.text;
  };
}
