/*
 * Opens the store for API keys and registers the channels that edit and validate them. It runs in
 * two guarded stages: without a store there is nothing to register, but if registering fails, the
 * caller still gets the store.
 */
import { unusableKeys } from '../../core/connectors/credentials.ts';
import { registerValidateIpc } from '../../core/providers/channels.ts';
import type { LlmStatusStore } from '../../core/providers/llmStatus.ts';
import { registerKeysIpc } from '../../data/secureStore/keysChannels.ts';
import { createDefaultKeyStore, type SecureKeyStore } from '../../data/secureStore/keyStore.ts';
import type { ProviderSettings } from '../../data/secureStore/providerSettings.ts';
import { seedFromEnv } from '../../data/secureStore/seedFromEnv.ts';
import { providerForKeyService } from '../../models/providerIds.ts';
import type { AppParts } from '../appParts.ts';
import { guarded } from '../guardedStep.ts';

const FAILURE = 'Failed to initialize secure key store';

/** Has its own guards inside: once created, the store stays in use, even if later steps fail. */
export async function startKeyStore(
  { shell, router, runtime, userDataFolder }: AppParts,
  options: {
    statusStore: LlmStatusStore;
    /** The provider settings are created later. */
    getProviderSettings: () => ProviderSettings | undefined;
  },
): Promise<SecureKeyStore | undefined> {
  // A failure is reported by the guard and arrives here as undefined, not as an exception.
  const store = await guarded(FAILURE, () =>
    createDefaultKeyStore(userDataFolder, shell.secretStorage),
  );
  if (!store) return undefined;
  await guarded(FAILURE, async () => {
    registerKeysIpc(
      router,
      store,
      (service) => {
        // What was known about a provider came from its former key, so its status is cleared.
        // Services that belong to no provider have none to clear.
        const provider = providerForKeyService(service);
        if (provider) options.statusStore.clear(provider);
      },
      options.getProviderSettings,
      () => unusableKeys(store),
    );
    registerValidateIpc(router, store, options.statusStore);
    // Only development builds take keys from the environment. The log names what was seeded, not
    // the values.
    if (runtime.isDev) {
      const seeded = await seedFromEnv(store, process.env);
      if (seeded.length > 0) {
        console.log('[KELVO Desktop] Key store seeded from env (dev):', seeded.join(', '));
      }
    }
    console.log(`[KELVO Desktop] Secure key store ready (secure: ${store.isSecure()})`);
  });
  return store;
}
