import { join } from 'node:path';

import type { MessageRouter } from '../../bridge/router.ts';
import { PROVIDER_IDS, type ProviderId, providerForKeyService } from '../../models/providerIds.ts';
import type { ServiceKey } from './serviceKeys.ts';
import { createSetting, persistInFile, registerSet, type Setting } from './setting.ts';
import { oneOf } from './settingEntry.ts';

/** The provider that the engineer chose, regardless of the environment and the inference mode. */
export type ProviderSettings = Setting<ProviderId>;

const FORM = oneOf('provider', PROVIDER_IDS);

export const createProviderSettings = createSetting<ProviderId>;

export async function createDefaultProviderSettings(folder: string): Promise<ProviderSettings> {
  return await createProviderSettings(persistInFile(join(folder, 'kelvo-provider.json'), FORM));
}

/**
 * Selects the provider whose key was just stored, unless one has already been chosen. Returns the
 * provider that it selected.
 */
export async function autoSelectProviderForKey(
  settings: ProviderSettings,
  service: ServiceKey,
): Promise<ProviderId | null> {
  if (settings.get() !== null) return null;
  const provider = providerForKeyService(service);
  if (provider === undefined) return null;
  await settings.set(provider);
  return provider;
}

export function registerProviderIpc(router: MessageRouter, settings: ProviderSettings): void {
  router.handle('provider:get', () => ({ provider: settings.get() }));
  registerSet(router, 'provider:set', FORM, settings);
}
