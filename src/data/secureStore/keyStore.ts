import { join } from 'node:path';

import { asRecord } from '../../shared/input.ts';
import { createSettingsFile, type SettingsFile } from '../../shared/settingsFile.ts';
import type { ShellSecretStorage } from '../../shell/types.ts';
import { withoutInvisible } from './keyText.ts';
import { isServiceKey, type ServiceKey } from './serviceKeys.ts';

/**
 * All of the program's credentials, decrypted once and kept in memory, so that reading one never waits.
 * Values are never written to disk unencrypted.
 */
export interface SecureKeyStore {
  get(service: ServiceKey): string | null;
  has(service: ServiceKey): boolean;
  /** Returns the filled slots, in the order in which they were first stored. */
  list(): ServiceKey[];
  /** Returns whether the encryption currently uses the operating system's secret store. */
  isSecure(): boolean;
  /** Takes effect immediately, even if writing the file fails. */
  set(service: ServiceKey, value: string): Promise<void>;
  delete(service: ServiceKey): Promise<void>;
}

/** Added to a slot's name if it has a new value as well as one that can't be decrypted now. */
const EARLIER = '.earlier';

/** The file contains one record, from slots to their encrypted values in base64. */
export async function createSecureKeyStore(
  encryption: ShellSecretStorage,
  file: SettingsFile,
): Promise<SecureKeyStore> {
  const values = new Map<ServiceKey, string>();
  // Values encrypted with a key that isn't available now, such as another user's or one in a locked key
  // ring. These slots count as empty, but a later start may be able to decrypt them, so every write
  // keeps them.
  const unopened = new Map<ServiceKey, string>();

  for (const [name, sealed] of Object.entries(asRecord(await file.load()))) {
    const service = name.replace(EARLIER, '');
    if (!isServiceKey(service) || typeof sealed !== 'string') continue;
    try {
      const value = encryption.decryptString(Buffer.from(sealed, 'base64'));
      // The earlier one comes last.
      if (!values.has(service)) values.set(service, withoutInvisible(value));
    } catch {
      unopened.set(service, sealed);
    }
  }
  if (unopened.size > 0) {
    const slots = [...unopened.keys()].join(', ');
    console.warn(`[keys] These stored keys can't be decrypted right now, but are kept: ${slots}`);
  }

  async function save(): Promise<void> {
    const sealed: Record<string, string> = {};
    for (const [service, value] of values) {
      sealed[service] = encryption.encryptString(value).toString('base64');
    }
    for (const [service, earlier] of unopened) {
      sealed[values.has(service) ? service + EARLIER : service] = earlier;
    }
    await file.save(sealed);
  }

  return {
    get: (service) => values.get(service) ?? null,
    has: (service) => values.has(service),
    list: () => [...values.keys()],
    isSecure: () => encryption.isEncryptionAvailable(),
    async set(service, value) {
      values.set(service, withoutInvisible(value));
      await save();
    },
    async delete(service) {
      const wasFilled = values.delete(service);
      const wasUnopened = unopened.delete(service);
      if (wasFilled || wasUnopened) await save();
    },
  };
}

/** Creates the store for `kelvo-keys.json` in the user-data folder. */
export async function createDefaultKeyStore(
  userDataFolder: string,
  secretStorage: ShellSecretStorage,
): Promise<SecureKeyStore> {
  const file = createSettingsFile(join(userDataFolder, 'kelvo-keys.json'));
  return await createSecureKeyStore(secretStorage, file);
}
