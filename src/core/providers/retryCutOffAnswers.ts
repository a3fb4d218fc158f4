import { parseJson } from '../../shared/input.ts';
import {
  type CompletionCall,
  DEFAULT_COMPLETION_MAX_TOKENS,
  type LlmComplete,
  THINKING_TOKENS,
} from './contracts.ts';
import { AnswerInterrupted } from './noAnswer.ts';

interface Reply {
  readonly text: string;
  /** Why it ended early, in the vendor's words. */
  readonly interruption?: string | undefined;
}

/** Makes a single request. */
export type AskOnce = (call: CompletionCall) => Promise<Reply>;

/**
 * Returns a completion function that never returns half an answer. A reply that ended early, at its
 * limit or because of a vendor's filter, is requested once more without a limit: some vendors count the
 * model's thinking too, which may leave no room for the answer. Short answers keep a generous one: each
 * half minute of a meeting asks for some, and a model that never comes to an end would be expensive.
 */
export function retryCutOffAnswers(ask: AskOnce): LlmComplete {
  return async (call) => {
    const { usedChars = Infinity, maxTokens = DEFAULT_COMPLETION_MAX_TOKENS, jsonSchema } = call;
    // Some vendors give complete JSON an odd ending.
    const interruptionOf = ({ text, interruption }: Reply): string | undefined =>
      jsonSchema && parseJson(text) !== undefined ? undefined : interruption;
    const reply = await ask(call);
    if (!interruptionOf(reply) || reply.text.trim().length >= usedChars) return reply.text;
    const isShort = maxTokens < DEFAULT_COMPLETION_MAX_TOKENS;
    const second = await ask({ ...call, maxTokens: isShort ? THINKING_TOKENS : Infinity });
    const interruption = interruptionOf(second);
    if (interruption) throw new AnswerInterrupted(interruption);
    return second.text;
  };
}
