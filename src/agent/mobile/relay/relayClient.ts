import type { SignedInAccount } from '../../../data/account/signedInAccount.ts';
import { requestBackEnd } from '../../../shared/backEnd.ts';
import type { FetchFn } from '../../../shared/http.ts';
import type { UserId } from '../../../shared/ids.ts';
import { PENDING_ROUTE } from './protocol.ts';

/** The JSON is undefined if the body of a reply to a POST is empty or isn't JSON. */
export type RelayReply = { readonly ok: true; readonly json: unknown } | RelayFailure;

interface RelayFailure {
  readonly ok: false;
  /** 0 if the relay didn't answer. */
  readonly status: number;
  /** "NO_TOKEN", "NETWORK", or "HTTP_" followed by the status. */
  readonly errorCode: string;
}

/**
 * The connection to the web app's server, through which phone and program reach each other. The server
 * identifies users only by the token. Each request therefore names its user, and is only sent with that
 * user's token. Never rejects.
 */
export interface RelayClient {
  get(userId: UserId, route: `/api/${string}`): Promise<RelayReply>;
  post(userId: UserId, route: `/api/${string}`, json?: unknown): Promise<RelayReply>;
}

interface RelayClientOptions {
  readonly relayUrl: string;
  readonly account: Pick<SignedInAccount, 'tokenFor'>;
  readonly fetchFn?: FetchFn | undefined;
  readonly timeoutMs?: number | undefined;
}

/** Long enough for a bundle on a slow connection. Somebody may be waiting with the phone in hand. */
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
    const reply = await requestBackEnd(fetchFn, {
      baseUrl: relayUrl,
      route,
      method,
      token,
      json,
      timeoutMs,
      ...(method === 'POST' && { provenBy: PENDING_ROUTE }),
    });
    if (reply.ok) return reply;
    const { status } = reply;
    return status === 0 ? failure('NETWORK') : failure(`HTTP_${status}`, status);
  }

  return {
    get: (userId, route) => send('GET', userId, route),
    post: (userId, route, json) => send('POST', userId, route, json),
  };
}

function failure(errorCode: string, status = 0): RelayFailure {
  return { ok: false, status, errorCode };
}
