import { roleTunable } from '../../data/config/tunables.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import { type BundleModels, resolveRoleModel } from '../../models/roleModels.ts';
import type { Env } from '../../shared/env.ts';
import {
  DEFAULT_COMPLETION_MAX_TOKENS,
  type LlmComplete,
  type OnUsage,
  THINKING_TOKENS,
} from '../providers/contracts.ts';
import { createComplete } from '../providers/createComplete.ts';
import { resolveProviderId } from '../providers/providerSelection.ts';
import { lacksKey } from './engine.ts';

/** Nobody is waiting for this, and a timeout would lose the whole analysis. */
const ENRICHMENT_GOOGLE_CALL_TIMEOUT_MS = 180_000;

/** Returns the model that writes up meetings and summarises repositories. */
export function resolveEnrichmentModel(
  env: Env = process.env,
  persistedProvider?: string | null,
  bundleModels?: BundleModels,
): string {
  const provider = resolveProviderId(env, persistedProvider);
  return resolveRoleModel('enrichment', env, provider, bundleModels);
}

export function canCreateEnrichmentLlm(provider: ProviderId, apiKey: string): boolean {
  return !lacksKey({ provider, apiKey });
}

/** Gemini models accept no higher limit. */
const MAX_OUTPUT_TOKENS = 65_536;

/** Creates a completion function that is slow but uses the cheapest tier. */
export function createEnrichmentLlm(
  provider: ProviderId,
  apiKey: string,
  model: string,
  onUsage?: OnUsage,
): LlmComplete {
  const complete = createComplete(provider, {
    apiKey,
    model,
    onUsage,
    thinkingBudget: roleTunable('enrichment', 'thinkingBudget'),
    timeoutMs: roleTunable('enrichment', 'timeoutMs') ?? ENRICHMENT_GOOGLE_CALL_TIMEOUT_MS,
    serviceTier: 'flex',
  });
  const patience = 'minute';
  if (provider !== 'google' && provider !== 'openai') {
    return (call) => complete({ ...call, patience });
  }
  return (call) => {
    const { maxTokens = DEFAULT_COMPLETION_MAX_TOKENS } = call;
    return complete({
      ...call,
      patience,
      maxTokens: Math.min(maxTokens + THINKING_TOKENS, MAX_OUTPUT_TOKENS),
    });
  };
}
