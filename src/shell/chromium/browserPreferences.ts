import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

import { asRecord, parseJson } from '../../shared/input.ts';

/**
 * Keeps the browser from offering to save what is typed as a password: on the program's pages those
 * are the engineer's keys, and they belong in the key store alone. To be called before the browser
 * starts over the profile.
 */
export function refusePasswords(profile: string): void {
  const path = join(profile, 'Default', 'Preferences');
  const preferences = asRecord(parseJson(readIfThere(path)));
  if (preferences['credentials_enable_service'] === false) return;
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  writeFileSync(path, JSON.stringify({ ...preferences, credentials_enable_service: false }));
}

function readIfThere(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
