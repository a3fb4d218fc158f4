import type { SignedInAccount } from '../../../data/account/signedInAccount.ts';
import { backEndUrl } from '../../../shared/backEndUrl.ts';
import { type FetchFn, httpRequest } from '../../../shared/http.ts';
import type { UserId } from '../../../shared/ids.ts';

/** The JSON is none when the body is empty or something else. */
export type RelayReply = { readonly ok: true; readonly json: unknown } | RelayFailure;

export interface RelayFailure {
  readonly ok: false;
  /** 0 when the relay didn't answer. */
  readonly status: number;
  /** "NO_TOKEN", "NETWORK", or "HTTP_" and the status. */
  readonly errorCode: string;
}

/**
 * The way to the web app's server, through which phone and program reach each other. The server goes by
 * the token alone, so each request names the user whom it concerns and is only sent with that user's
 * token. Never rejects.
 */
export interface RelayClient {
  get(userId: UserId, route: `/api/${string}`): Promise<RelayReply>;
  post(userId: UserId, route: `/api/${string}`, json?: unknown): Promise<RelayReply>;
}

export interface RelayClientOptions {
  readonly relayUrl: string;
  readonly account: Pick<SignedInAccount, 'tokenFor'>;
  readonly fetchFn?: FetchFn | undefined;
  readonly timeoutMs?: number | undefined;
}

/** Long enough for a bundle on a slow line. Somebody with the phone in hand may be waiting. */
const TIMEOUT_MS = 15_000;

export function createRelayClient(options: RelayClientOptions): RelayClient {
  const { relayUrl, account, fetchFn = fetch, timeoutMs = TIMEOUT_MS } = options;

  async function send(
    method: 'GET' | 'POST',
    userId: UserId,
    route: `/api/${string}`,
    json?: unknown,
  ): Promise<RelayReply> {
    const token = await account.tokenFor(userId);
    if (!token) return failure('NO_TOKEN');
    const url = backEndUrl(relayUrl, route);
    const reply = await httpRequest(fetchFn, { url, method, token, json, timeoutMs });
    if ('reason' in reply) return failure('NETWORK');
    if (!reply.ok) return failure(`HTTP_${reply.status}`, reply.status);
    // A guest network's sign-in page says 200 to everything: what was sent there would count as sent.
    if (/^text\/html/i.test(reply.headers.get('content-type') ?? '')) return failure('NETWORK');
    return { ok: true, json: reply.json };
  }

  return {
    get: (userId, route) => send('GET', userId, route),
    post: (userId, route, json) => send('POST', userId, route, json),
  };
}

function failure(errorCode: string, status = 0): RelayFailure {
  return { ok: false, status, errorCode };
}
