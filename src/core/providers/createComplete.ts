import { lowestEffort } from '../../models/modelTable.ts';
import { createAnthropicComplete } from './anthropic/complete.ts';
import type { LlmComplete, OnUsage } from './contracts.ts';
import { createGoogleComplete } from './google/complete.ts';
import { createLocalComplete } from './local/complete.ts';
import { createOpenAIComplete } from './openai/complete.ts';

interface CompleteOptions {
  readonly apiKey: string;
  readonly model: string;
  /** Called with the tokens of each request, on Google and Anthropic. */
  readonly onUsage?: OnUsage | undefined;
  /** How many tokens a Gemini model may think. 0 makes OpenAI's models think as little as they can. */
  readonly thinkingBudget?: number | undefined;
  /** Only for Gemini: applies to each call. */
  readonly timeoutMs?: number | undefined;
  /** Only for OpenAI: cheaper, but slow. */
  readonly serviceTier?: 'flex' | undefined;
}

/**
 * Returns a function that makes single completions on this provider, or on Anthropic if the provider is
 * unknown. Throws immediately if a required key is missing.
 */
export function createComplete(provider: string, options: CompleteOptions): LlmComplete {
  const { apiKey, model, onUsage, thinkingBudget, timeoutMs, serviceTier } = options;
  switch (provider) {
    case 'google':
      requireKey(apiKey, 'Google', provider);
      return createGoogleComplete(apiKey, model, onUsage, thinkingBudget, timeoutMs);
    case 'openai':
      requireKey(apiKey, 'OpenAI', provider);
      return createOpenAIComplete(apiKey, model, {
        serviceTier,
        reasoningEffort: thinkingBudget === 0 ? lowestEffort(model) : undefined,
      });
    case 'local':
      return createLocalComplete(model);
    default:
      return createAnthropicComplete(apiKey, model, onUsage);
  }
}

function requireKey(apiKey: string, name: string, provider: string): void {
  if (apiKey) return;
  throw new Error(
    `${name} api key is required when provider=${provider} — no cross-provider fallback allowed`,
  );
}
