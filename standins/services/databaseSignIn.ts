/*
 * Exchanges a custom token for an ID token, and tells whose ID token it is. Nothing is stored,
 * because the user's ID travels in the tokens themselves: after the colon in the custom token,
 * then in the claims of the ID token, where the lookup reads it again.
 */
import { textField } from '../../src/shared/input.ts';
import type { HttpReply, SeenRequest } from '../models/scriptedServer.ts';
import { SAMPLE_TOKENS } from './sampleKeys.ts';

const TOKEN_SECONDS = 3600;

/** Returns the token with which the back end gives a user's program access to the realtime database. */
export function customTokenFor(userId: string): string {
  return `${SAMPLE_TOKENS.database}:${userId}`;
}

/** The sign-in for the realtime database. */
export function answerDatabaseSignIn({ method, path, json }: SeenRequest): HttpReply | undefined {
  if (method !== 'POST') return undefined;
  if (path === '/v1/accounts:lookup') {
    // The claims are the middle one of the token's three parts. The lookup relies on getting such
    // a token, because parsing an empty text throws.
    const payload = textField(json, 'idToken')?.split('.')[1] ?? '';
    const { user_id: localId } = JSON.parse(Buffer.from(payload, 'base64url').toString()) as {
      user_id: string;
    };
    return { status: 200, body: { users: [{ localId }] } };
  }
  if (path !== '/v1/accounts:signInWithCustomToken') return undefined;
  // Only the part up to a second colon counts as the user's ID, so IDs can't contain one.
  const [mark, userId] = textField(json, 'token')?.split(':') ?? [];
  if (mark !== SAMPLE_TOKENS.database || !userId) {
    return { status: 400, body: { error: { code: 400, message: 'INVALID_CUSTOM_TOKEN' } } };
  }
  const now = Math.floor(Date.now() / 1000);
  const part = (value: object): string => Buffer.from(JSON.stringify(value)).toString('base64url');
  const claims = { user_id: userId, sub: userId, iat: now, exp: now + TOKEN_SECONDS };
  const idToken = `${part({ alg: 'none' })}.${part(claims)}.`;
  return {
    status: 200,
    body: { idToken, refreshToken: 'sample', expiresIn: String(TOKEN_SECONDS) },
  };
}
