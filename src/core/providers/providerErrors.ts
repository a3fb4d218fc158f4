import { failureText } from '../../shared/failureText.ts';
import { classifyLlmError } from '../../shared/llmErrors.ts';
import { normaliseGoogleError } from './google/errors.ts';
import { normaliseOpenAIError } from './openai/errors.ts';

/** The failure with the class that `classifyLlmError` reads, whichever provider it came from. */
export function normaliseProviderError(provider: string, failure: unknown): Error {
  if (provider === 'google') return normaliseGoogleError(failure);
  // The local server speaks the OpenAI API.
  if (provider === 'openai' || provider === 'local') return normaliseOpenAIError(failure);
  // Anthropic's have theirs from where they arise.
  return failure instanceof Error ? failure : new Error(failureText(failure));
}

export function isModelNotFoundError(failure: unknown, provider: string): boolean {
  return classifyLlmError(normaliseProviderError(provider, failure)) === 'MODEL';
}
