import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

import { asRecord, parseJson } from '../../shared/input.ts';
import { replaceFile } from '../../shared/settingsFile.ts';

/** What the browser would otherwise do on its own, by the names of its preferences. */
const PREFERENCES = {
  // Passwords typed on the program's pages are the engineer's keys, which belong in the key store.
  credentials_enable_service: false,
  // A prefetched page would be shown without passing the program's guards (2: never prefetch).
  net: { network_prediction_options: 2 },
};

/** Call this before the browser starts with the profile. */
export async function applyPreferences(profile: string): Promise<void> {
  const path = join(profile, 'Default', 'Preferences');
  const stored = asRecord(parseJson(await readFile(path, 'utf8').catch(() => '')));
  const { net, ...others } = PREFERENCES;
  const settled = { ...stored, ...others, net: { ...asRecord(stored['net']), ...net } };
  if (JSON.stringify(settled) === JSON.stringify(stored)) return;
  await replaceFile(path, JSON.stringify(settled));
}
