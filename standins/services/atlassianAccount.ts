import type { SeenRequest } from '../models/scriptedServer.ts';
import { SAMPLE_TOKENS } from './sampleKeys.ts';

/** Returns whether the request has an account's address and the valid token. */
export function isAtlassianAccount({ headers }: SeenRequest): boolean {
  const [, account = ''] = /^Basic (.+)$/.exec(headers.authorization ?? '') ?? [];
  const [email, token] = Buffer.from(account, 'base64').toString().split(':');
  return Boolean(email) && token === SAMPLE_TOKENS.atlassian;
}
