import { requestBackEnd } from '../../shared/backEnd.ts';
import type { FetchFn } from '../../shared/http.ts';
import { isRecord, type UnknownRecord } from '../../shared/input.ts';

/** What the back end says about a token. */
export type TokenCheck =
  /** The reply contains the token's `user` and what that account agreed to. */
  | { readonly status: 'ok'; readonly token: string; readonly reply: UnknownRecord }
  /** There is no token, or the back end rejected it. */
  | { readonly status: 'unauthorized' }
  /** No clear answer. */
  | { readonly status: 'unreachable' };

export async function validateToken(
  fetchFn: FetchFn,
  webAppUrl: string,
  token: string,
): Promise<TokenCheck> {
  const reply = await requestBackEnd(fetchFn, {
    baseUrl: webAppUrl,
    route: '/api/desktop/validate',
    token,
  });
  if (!reply.ok && [401, 403].includes(reply.status)) return { status: 'unauthorized' };
  if (!reply.ok || !isRecord(reply.json)) return { status: 'unreachable' };
  return { status: 'ok', token, reply: reply.json };
}
