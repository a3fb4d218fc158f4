/** Decides which provider to use. Ask again every time. */
import { isProviderId, type ProviderId } from '../../models/providerIds.ts';
import { type Env, envText } from '../../shared/env.ts';

const DEFAULT_PROVIDER: ProviderId = 'google';

/** Returns the environment's provider, or the stored one, or Google. */
export function resolveProviderId(
  env: Env = process.env,
  persistedProvider?: string | null,
): ProviderId {
  const forced = envText(env, 'KELVO_PROVIDER');
  if (isProviderId(forced)) return forced;
  return isProviderId(persistedProvider) ? persistedProvider : DEFAULT_PROVIDER;
}
