/**
 * Which provider serves a piece of work, and with which key. Asked afresh at every use. Nothing falls
 * back from one provider to another: a missing key is the active provider's own failure.
 */
import { type Env, envText } from '../../shared/env.ts';
import type { RunToolLoopFn } from './contracts.ts';
import { isProviderId, type ProviderId } from './providerIds.ts';

const DEFAULT_PROVIDER: ProviderId = 'google';

/** The environment's provider, else the persisted one, else Google. */
export function resolveProviderId(
  env: Env = process.env,
  persistedProvider?: string | null,
): ProviderId {
  const forced = envText(env, 'KELVO_PROVIDER');
  if (isProviderId(forced)) return forced;
  return isProviderId(persistedProvider) ? persistedProvider : DEFAULT_PROVIDER;
}

/** What one request runs on. The Anthropic key travels beside it. */
export interface ProviderWiring {
  readonly provider: ProviderId;
  /** None for Anthropic, whose runs go through the agent SDK. */
  readonly runToolLoop?: RunToolLoopFn | undefined;
  readonly openaiApiKey?: string | undefined;
  readonly googleApiKey?: string | undefined;
}

/**
 * The key of the wiring's provider, empty when there is none: never another provider's. A provider
 * that this version doesn't know runs on Anthropic's models, as everywhere.
 */
export function providerApiKey(
  wiring: Pick<ProviderWiring, 'openaiApiKey' | 'googleApiKey'> & { readonly provider: string },
  anthropicKey: string,
): string {
  switch (wiring.provider) {
    case 'openai':
      return wiring.openaiApiKey ?? '';
    case 'google':
      return wiring.googleApiKey ?? '';
    case 'local':
      return '';
    default:
      return anthropicKey;
  }
}
