import { roleTunable } from '../../data/config/tunables.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import { type BundleModels, resolveRoleModel } from '../../models/roleModels.ts';
import type { Env } from '../../shared/env.ts';
import type { LlmComplete, OnUsage } from '../providers/contracts.ts';
import { createComplete } from '../providers/createComplete.ts';
import { resolveProviderId } from '../providers/providerSelection.ts';
import { lacksKey } from './engine.ts';

/** Nobody waits for it, and a time-out would lose the whole analysis. */
const ENRICHMENT_GOOGLE_CALL_TIMEOUT_MS = 180_000;

/** The model that writes up meetings and digests repositories. */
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

/** Takes its time and the cheapest tier. */
export function createEnrichmentLlm(
  provider: ProviderId,
  apiKey: string,
  model: string,
  onUsage?: OnUsage,
): LlmComplete {
  return createComplete(provider, {
    apiKey,
    model,
    onUsage,
    thinkingBudget: roleTunable('enrichment', 'thinkingBudget'),
    timeoutMs: roleTunable('enrichment', 'timeoutMs') ?? ENRICHMENT_GOOGLE_CALL_TIMEOUT_MS,
    serviceTier: 'flex',
  });
}
