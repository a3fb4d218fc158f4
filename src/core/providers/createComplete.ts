import { createAnthropicComplete } from './anthropic/complete.ts';
import type { LlmComplete, OnUsage } from './contracts.ts';
import { createGoogleComplete } from './google/complete.ts';
import { createLocalComplete } from './local/complete.ts';
import { createOpenAIComplete } from './openai/complete.ts';

export interface CompleteOptions {
  readonly apiKey: string;
  readonly model: string;
  /** Told each call's tokens, on Google and Anthropic. */
  readonly onUsage?: OnUsage | undefined;
  /** Gemini only. */
  readonly thinkingBudget?: number | undefined;
  /** Gemini only: of each call. */
  readonly timeoutMs?: number | undefined;
  /** OpenAI only: cheaper, and slow. */
  readonly serviceTier?: 'flex' | undefined;
}

/**
 * A single completion on the provider, on Anthropic's models when the provider isn't known. Throws at
 * once when a key that it needs is missing.
 */
export function createComplete(provider: string, options: CompleteOptions): LlmComplete {
  const { apiKey, model, onUsage, thinkingBudget, timeoutMs, serviceTier } = options;
  switch (provider) {
    case 'google':
      requireKey(apiKey, 'Google', provider);
      return createGoogleComplete(apiKey, model, onUsage, thinkingBudget, timeoutMs);
    case 'openai':
      requireKey(apiKey, 'OpenAI', provider);
      return createOpenAIComplete(apiKey, model, { serviceTier });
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
