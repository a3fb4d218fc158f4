import { homedir } from 'node:os';
import { join } from 'node:path';

import { envText } from '../../../shared/env.ts';

/** Where the tools without flags look for credentials when they are told no file. */
export function defaultCredsFile(): string {
  return envText(process.env, 'KELVO_AB_CREDS_FILE') ?? join(homedir(), 'kelvo-ab-creds.json');
}
