import { failureText } from '../../shared/failureText.ts';
import { classifyLlmError } from '../../shared/llmErrors.ts';
import { normaliseGoogleError } from './google/errors.ts';
import { normaliseOpenAIError } from './openai/errors.ts';

/** Returns the failure of any provider with the class that `classifyLlmError` reads. */
export function normaliseProviderError(provider: string, failure: unknown): Error {
  if (provider === 'google') return normaliseGoogleError(failure);
  // The local server has the same API as OpenAI.
  if (provider === 'openai' || provider === 'local') return normaliseOpenAIError(failure);
  // Anthropic's errors already have their class.
  return failure instanceof Error ? failure : new Error(failureText(failure));
}

export function isModelNotFoundError(failure: unknown, provider: string): boolean {
  return classifyLlmError(normaliseProviderError(provider, failure)) === 'MODEL';
}
