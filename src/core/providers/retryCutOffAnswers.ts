import {
  type CompletionCall,
  DEFAULT_COMPLETION_MAX_TOKENS,
  type LlmComplete,
  THINKING_TOKENS,
} from './contracts.ts';
import { AnswerInterrupted } from './noAnswer.ts';

/** Makes a single request. */
export type AskOnce = (call: CompletionCall) => Promise<{
  readonly text: string;
  /** The reply ended at the limit for output tokens. */
  readonly isCutOff: boolean;
}>;

/**
 * Returns a completion function that never returns half an answer. A reply that ended at its limit is
 * requested once more without one: some vendors count the model's thinking too, which may leave no room
 * for the answer. Short answers keep a generous one: each half minute of a meeting asks for some, and a
 * model that never comes to an end would be expensive.
 */
export function retryCutOffAnswers(ask: AskOnce): LlmComplete {
  return async (call) => {
    const reply = await ask(call);
    const { usedChars = Infinity, maxTokens = DEFAULT_COMPLETION_MAX_TOKENS } = call;
    if (!reply.isCutOff || reply.text.trim().length >= usedChars) return reply.text;
    const isShort = maxTokens < DEFAULT_COMPLETION_MAX_TOKENS;
    const whole = await ask({ ...call, maxTokens: isShort ? THINKING_TOKENS : Infinity });
    if (whole.isCutOff) throw new AnswerInterrupted('max_tokens');
    return whole.text;
  };
}
