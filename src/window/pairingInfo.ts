import type { ChannelReplies } from '../bridge/contract.ts';
import { resolveProviderId } from '../core/providers/providerSelection.ts';
import type { SecureKeyStore } from '../data/secureStore/keyStore.ts';
import type { ProviderSettings } from '../data/secureStore/providerSettings.ts';
import { isServiceKey } from '../data/secureStore/serviceKeys.ts';
import { keyServiceForProvider, type ProviderId } from '../models/providerIds.ts';
import type { Env } from '../shared/env.ts';

/** What a phone would receive now, or why there is nothing to send. */
type PairingInfo =
  | { readonly ok: true; readonly provider: ProviderId; readonly key: string }
  | { readonly ok: false; readonly error: string };

export function getMobilePairingInfo(
  env: Env,
  providerSettings: ProviderSettings,
  keyStore: SecureKeyStore,
): PairingInfo {
  const provider = resolveProviderId(env, providerSettings.get());
  const slot = keyServiceForProvider(provider);
  if (!isServiceKey(slot)) {
    return {
      ok: false,
      error: `The active provider (${provider}) is local-only and holds no API key to pair — switch to a BYOK provider in Settings first.`,
    };
  }
  const key = keyStore.get(slot);
  if (key === null) {
    return {
      ok: false,
      error: `No API key is configured for the active provider (${provider}) — add one in Settings first.`,
    };
  }
  return { ok: true, provider, key };
}

/** Returns the pairing information without the key, for the page. */
export function toPublicPairingInfo(info: PairingInfo): ChannelReplies['mobile-pairing:info'] {
  return info.ok ? { ok: true, provider: info.provider, displayName: null } : info;
}
