/*
 * Maps a provider's id to the factory of its completion, passing on key and model as they came; no
 * other provider is tried if the chosen one can't be used.
 */
import { createAnthropicComplete } from './anthropic/complete.ts';
import type { LlmComplete } from './contracts.ts';
import { createGoogleComplete } from './google/complete.ts';
import { createLocalComplete } from './local/complete.ts';
import { createOpenAIComplete } from './openai/complete.ts';
import type { ProviderId } from './providerIds.ts';

/** A single completion on the provider. Throws at once when a key that it needs is missing. */
export function createComplete(
  provider: ProviderId,
  { apiKey, model }: { apiKey: string; model: string },
): LlmComplete {
  // Has no default, so under strict type checks a new provider id without a case fails to compile.
  switch (provider) {
    case 'google':
      requireKey(apiKey, 'Google', provider);
      return createGoogleComplete(apiKey, model);
    case 'openai':
      requireKey(apiKey, 'OpenAI', provider);
      return createOpenAIComplete(apiKey, model);
    // Needs no key, so one that is passed is ignored.
    case 'local':
      return createLocalComplete(model);
    case 'anthropic':
      return createAnthropicComplete(apiKey, model);
  }
}

function requireKey(apiKey: string, name: string, provider: ProviderId): void {
  // Only an empty key is stopped here; a wrong one gets through.
  if (apiKey) return;
  throw new Error(
    `${name} api key is required when provider=${provider} — no cross-provider fallback allowed`,
  );
}
