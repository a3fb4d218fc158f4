import type { MessageRouter } from '../../bridge/router.ts';
import type { SecureKeyStore } from '../../data/secureStore/keyStore.ts';
import { isServiceKey } from '../../data/secureStore/serviceKeys.ts';
import { keyServiceForProvider } from '../../models/providerIds.ts';
import { asRecord } from '../../shared/input.ts';
import { isKeyedProvider, validateProviderKey } from './keyValidation.ts';
import type { LlmStatusStore } from './llmStatus.ts';

export function registerLlmStatusIpc(router: MessageRouter, store: LlmStatusStore): void {
  router.handle('llmStatus:get', () => store.getAll());
}

/**
 * Tests the stored key of a provider. Neither the request nor the reply contains a key. A successful
 * answer clears the provider's last failure, since credit can be bought without changing the key.
 */
export function registerValidateIpc(
  router: MessageRouter,
  keyStore: Pick<SecureKeyStore, 'get'>,
  statusStore: Pick<LlmStatusStore, 'clear'>,
): void {
  router.handle('keys:validate', async (_event, input) => {
    const { provider } = asRecord(input);
    if (!isKeyedProvider(provider)) {
      const received = typeof provider === 'string' ? provider : typeof provider;
      return { ok: false, error: `Unknown provider: ${received}` };
    }
    const slot = keyServiceForProvider(provider);
    const apiKey = isServiceKey(slot) ? keyStore.get(slot) : null;
    if (!apiKey) {
      const error = `No ${provider} key configured — please add your API key in Settings.`;
      return { ok: false, error };
    }
    const result = await validateProviderKey(provider, apiKey);
    if (result.ok) {
      statusStore.clear(provider);
      return { ok: true };
    }
    return { ok: false, errorClass: result.errorClass, error: result.message };
  });
}
