import type { SecureKeyStore } from '../../data/secureStore/keyStore.ts';
import { isServiceKey } from '../../data/secureStore/serviceKeys.ts';
import { isProviderId, keyServiceForProvider, type ProviderId } from '../../models/providerIds.ts';
import { type Env, envText } from '../../shared/env.ts';

/** Where to look for a key if none is stored, in this order. */
const KEY_VARIABLES: Readonly<Record<ProviderId, readonly string[]>> = {
  anthropic: ['ANTHROPIC_API_KEY', 'KELVO_ANTHROPIC_API_KEY', 'CLAUDE_API_KEY'],
  openai: ['OPENAI_API_KEY'],
  google: ['GOOGLE_GENERATIVE_AI_API_KEY'],
  local: [],
};

/**
 * Returns the provider's own key for agent runs: the stored one, or the environment's, or an empty
 * string, but never another provider's. Read again for each run. The local server needs none. A
 * provider unknown to this version runs on Anthropic's models, as everywhere.
 */
export function resolveRunKey(
  name: string,
  keyStore: Pick<SecureKeyStore, 'get'> | undefined,
  env: Env = process.env,
): string {
  const provider = isProviderId(name) ? name : 'anthropic';
  const slot = keyServiceForProvider(provider);
  const stored = isServiceKey(slot) ? keyStore?.get(slot) : undefined;
  if (stored) return stored;
  for (const variable of KEY_VARIABLES[provider]) {
    const key = envText(env, variable);
    if (key) return key;
  }
  return '';
}
