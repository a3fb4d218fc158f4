import { join } from 'node:path';

import { asRecord } from '../../shared/input.ts';
import { createSettingsFile, type SettingsFile } from '../../shared/settingsFile.ts';
import type { ShellSecretStorage } from '../../shell/types.ts';
import { isServiceKey, type ServiceKey } from './serviceKeys.ts';

/**
 * Every credential of the program, decrypted once and kept in memory, so that reading one never
 * waits. Values never reach the disk in the clear.
 */
export interface SecureKeyStore {
  get(service: ServiceKey): string | null;
  has(service: ServiceKey): boolean;
  /** The filled slots, in the order in which they were first stored. */
  list(): ServiceKey[];
  /** Whether the operating system's secret store stands behind the encryption now. */
  isSecure(): boolean;
  /** Current at once, also when writing the file fails. */
  set(service: ServiceKey, value: string): Promise<void>;
  delete(service: ServiceKey): Promise<void>;
}

/** Follows a slot's name where a new value stands beside one that can't be opened now. */
const EARLIER = '.earlier';

/** The file holds one record: slot to the base64 of its encrypted value. */
export async function createSecureKeyStore(
  encryption: ShellSecretStorage,
  file: SettingsFile,
): Promise<SecureKeyStore> {
  const values = new Map<ServiceKey, string>();
  // Sealed under a key that is out of reach now, such as another user's or a locked key ring's.
  // These slots read as empty, but a later start may open them: every write carries them over.
  const unopened = new Map<ServiceKey, string>();

  for (const [name, sealed] of Object.entries(asRecord(await file.load()))) {
    const service = name.replace(EARLIER, '');
    if (!isServiceKey(service) || typeof sealed !== 'string') continue;
    try {
      const value = encryption.decryptString(Buffer.from(sealed, 'base64'));
      // The earlier one comes last.
      if (!values.has(service)) values.set(service, value);
    } catch {
      unopened.set(service, sealed);
    }
  }
  if (unopened.size > 0) {
    const slots = [...unopened.keys()].join(', ');
    console.warn(`[keys] Stored keys that can't be decrypted now, and are kept: ${slots}`);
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
      values.set(service, value);
      await save();
    },
    async delete(service) {
      const wasFilled = values.delete(service);
      const wasUnopened = unopened.delete(service);
      if (wasFilled || wasUnopened) await save();
    },
  };
}

/** The keys of `kelvo-keys.json` in the user-data folder. */
export async function createDefaultKeyStore(
  userDataFolder: string,
  secretStorage: ShellSecretStorage,
): Promise<SecureKeyStore> {
  const file = createSettingsFile(join(userDataFolder, 'kelvo-keys.json'));
  return await createSecureKeyStore(secretStorage, file);
}
