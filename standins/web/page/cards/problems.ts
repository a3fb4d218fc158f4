/*
 * Turns the error code of a failed run into a sentence for the engineer, together with whether the
 * settings are the place to mend it. The sentence names whoever answers under the current choice
 * of models, so that choice is looked up before the code is.
 */
import type { CardChatErrorCode } from '../../../../src/agent/cards/cardChat.ts';
import type { SurfacingErrorCode } from '../../../../src/agent/surfacing/surfacingEvents.ts';
import type { LlmErrorCode } from '../../../../src/shared/llmErrors.ts';
import { chosenModels } from '../chosenModels.ts';
import type { Session } from '../session.ts';
import type { Problem } from './meetingCard.ts';

type ErrorCode = SurfacingErrorCode | CardChatErrorCode | LlmErrorCode;

const MODELS = {
  google: 'Google',
  openai: 'OpenAI',
  anthropic: 'Anthropic',
  local: 'The local model',
} as const;

/** Why a run came to no answer, in the engineer's words. */
export async function problemOf(session: Session, code: ErrorCode | undefined): Promise<Problem> {
  // Asked for when the failure is put into words, not when the run began.
  const { provider } = await chosenModels(session);
  const model = MODELS[provider];
  const mend = (text: string): Problem => ({ text, isInSettings: true });
  const retry = (text: string): Problem => ({ text, isInSettings: false });
  switch (code) {
    case 'NO_KEY':
      return mend(`Kelvo has no key for ${model} yet.`);
    case 'AUTH':
      return mend(`${model} refused your key.`);
    case 'CREDITS':
      return mend(`Your ${model} account has no credit left.`);
    case 'MODEL':
      return mend(`${model} doesn’t know the model that was asked.`);
    case 'RATE_LIMIT':
      return retry(`${model} gets too many requests just now.`);
    case 'OVERLOADED':
      return retry(`${model} is overloaded just now.`);
    case 'TIMEOUT':
      return retry(`${model} didn’t answer in time.`);
    case 'NETWORK':
      return retry(`${model} can’t be reached. Is the network there?`);
    // Also takes a missing code and those without a sentence of their own, so a caller can pass on
    // whatever it has.
    default:
      return retry(`${model} gave no answer.`);
  }
}
