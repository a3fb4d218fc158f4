import { backEndUrl } from '../../shared/backEndUrl.ts';
import { type FetchFn, httpRequest } from '../../shared/http.ts';
import { isRecord, type UnknownRecord } from '../../shared/input.ts';

/** What the back end says about a token. */
export type TokenCheck =
  /** The reply contains the token's `user` and what that account agreed to. */
  | { readonly status: 'ok'; readonly token: string; readonly reply: UnknownRecord }
  /** There is no token, or the back end rejected it. */
  | { readonly status: 'unauthorized' }
  /** No clear answer. */
  | { readonly status: 'unreachable' };

const TIMEOUT_MS = 30_000;

export async function validateToken(
  fetchFn: FetchFn,
  webAppUrl: string,
  token: string,
): Promise<TokenCheck> {
  const url = backEndUrl(webAppUrl, '/api/desktop/validate');
  const reply = await httpRequest(fetchFn, { url, token, timeoutMs: TIMEOUT_MS });
  if (reply.status === 401 || reply.status === 403) return { status: 'unauthorized' };
  if (!reply.ok || !isRecord(reply.json)) return { status: 'unreachable' };
  return { status: 'ok', token, reply: reply.json };
}
