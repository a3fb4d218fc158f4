import { isProviderId, type ProviderId } from '../../models/providerIds.ts';
/** Which provider serves a piece of work. Asked afresh at every use. */
import { type Env, envText } from '../../shared/env.ts';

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
