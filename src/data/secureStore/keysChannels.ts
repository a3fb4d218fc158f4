import type { MessageRouter } from '../../bridge/router.ts';
import { asRecord } from '../../shared/input.ts';
import type { SecureKeyStore } from './keyStore.ts';
import { canBeKey, withoutInvisible } from './keyText.ts';
import { autoSelectProviderForKey, type ProviderSettings } from './providerSettings.ts';
import { isServiceKey, type ServiceKey } from './serviceKeys.ts';

/**
 * Gives the page access to the key store: it can fill and empty slots and see which are filled, but
 * never read a value back.
 *
 * `onKeySet` is called for every key that is stored. `getProviderSettings` is a getter because the
 * provider settings are created after the key store. `getUnusable` returns the filled slots whose
 * credentials can't be used.
 */
export function registerKeysIpc(
  router: MessageRouter,
  store: SecureKeyStore,
  onKeySet?: (service: ServiceKey) => void,
  getProviderSettings?: () => ProviderSettings | undefined,
  getUnusable: () => ServiceKey[] = () => [],
): void {
  router.handle('keys:status', () => {
    const unusable = getUnusable();
    const slots = { services: store.list(), secure: store.isSecure() };
    return unusable.length > 0 ? { ...slots, unusable } : slots;
  });

  router.handle('keys:set', async (_event, input) => {
    const { service, value } = asRecord(input);
    if (!isServiceKey(service)) return { ok: false, error: 'unknown service' };
    if (typeof value !== 'string' || withoutInvisible(value).trim() === '') {
      return { ok: false, error: 'value is required' };
    }
    if (!canBeKey(value)) {
      const error =
        'This can’t be a key: it contains a character that no key has. Copy the whole key, not its shortened form.';
      return { ok: false, error };
    }
    await store.set(service, value);
    onKeySet?.(service);
    const providerSettings = getProviderSettings?.();
    if (providerSettings) await autoSelectProviderForKey(providerSettings, service);
    return { ok: true, services: store.list(), secure: store.isSecure() };
  });

  router.handle('keys:delete', async (_event, input) => {
    const { service } = asRecord(input);
    if (!isServiceKey(service)) return { ok: false, error: 'unknown service' };
    await store.delete(service);
    return { ok: true, services: store.list() };
  });
}
