import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

import { asRecord, parseJson } from '../../shared/input.ts';

/** What the browser would otherwise do on its own, by the names of its preferences. */
const PREFERENCES = {
  // Passwords typed on the program's pages are the engineer's keys, which belong in the key store.
  credentials_enable_service: false,
  // A prefetched page would be shown without passing the program's guards (2: never prefetch).
  net: { network_prediction_options: 2 },
};

/** Call this before the browser starts with the profile. */
export function applyPreferences(profile: string): void {
  const path = join(profile, 'Default', 'Preferences');
  const stored = asRecord(parseJson(readIfThere(path)));
  const { net, ...others } = PREFERENCES;
  const settled = { ...stored, ...others, net: { ...asRecord(stored['net']), ...net } };
  if (JSON.stringify(settled) === JSON.stringify(stored)) return;
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  writeFileSync(path, JSON.stringify(settled));
}

function readIfThere(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
