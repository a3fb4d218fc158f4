import type { SignedInAccount } from '../../data/account/signedInAccount.ts';
import { backEndUrl } from '../../shared/backEndUrl.ts';
import { type FetchFn, type HttpReply, httpRequest } from '../../shared/http.ts';
import type { UserId } from '../../shared/ids.ts';
import {
  asRecord,
  isRecord,
  recordsOf,
  textField,
  type UnknownRecord,
} from '../../shared/input.ts';
import type { CodingAgentEvent, DesktopRow } from './relayContract.ts';

/**
 * The connection to the engineer's phone. Nothing here ever fails: if the phone can't be reached, a
 * session continues at the desk.
 */
export interface CodingRelay {
  /**
   * Writes a row for the phone of the account that started the session, and returns the row's id.
   * Returns null if that account isn't signed in, or if the row couldn't be written.
   */
  post(userId: UserId, row: DesktopRow): Promise<string | null>;
  /**
   * Returns the rows that wait for the signed-in account. Undefined if nobody is signed in or the relay
   * can't be reached.
   */
  pending(): Promise<PendingRows | undefined>;
  /** Keeps the relay from handing out these rows again. Returns false if that failed. */
  consume(userId: UserId, ids: readonly string[]): Promise<boolean>;
}

interface PendingRows {
  /** The account whose phone wrote them. */
  readonly userId: UserId;
  /** Oldest first. */
  readonly events: readonly CodingAgentEvent[];
}

interface CodingRelayOptions {
  readonly relayUrl: string;
  readonly account: Pick<SignedInAccount, 'current' | 'tokenFor'>;
  readonly fetchFn?: FetchFn;
}

const TIMEOUT_MS = 30_000;

export function createCodingRelay(options: CodingRelayOptions): CodingRelay {
  const { relayUrl, account, fetchFn = fetch } = options;

  /** Returns undefined if the request failed. */
  async function call(
    token: string,
    route: Route,
    json?: UnknownRecord,
  ): Promise<HttpReply | undefined> {
    const method = json ? 'POST' : 'GET';
    const url = backEndUrl(relayUrl, route);
    const reply = await httpRequest(fetchFn, { url, method, token, json, timeoutMs: TIMEOUT_MS });
    const what = `[coding-agent] relay ${method} ${route}`;
    if ('reason' in reply) console.warn(`${what} failed:`, reply.error);
    else if (!reply.ok) console.warn(`${what} → ${reply.status}`);
    // A network that requires a sign-in first answers everything with its own page.
    else if (reply.text.trim() && reply.json === undefined) {
      console.warn(`${what} failed:`, 'the reply is not JSON');
    } else return reply;
    return undefined;
  }

  return {
    async post(userId, { clientId, sessionRef, type, data }) {
      const token = await account.tokenFor(userId);
      if (!token) return null;
      const row = { clientId, sessionRef, type, data };
      const reply = await call(token, '/api/desktop/coding-agent/events', row);
      return textField(asRecord(reply?.json)['event'], 'id') ?? null;
    },

    async pending() {
      const now = account.current();
      if (!now) return undefined;
      const reply = await call(now.token, '/api/desktop/coding-agent/pending');
      if (!reply) return undefined;
      const { events } = asRecord(reply.json);
      return { userId: now.userId, events: recordsOf(events).flatMap(readRow) };
    },

    async consume(userId, ids) {
      if (ids.length === 0) return true;
      const token = await account.tokenFor(userId);
      if (!token) return false;
      const reply = await call(token, '/api/desktop/coding-agent/consume', { ids });
      return reply !== undefined;
    },
  };
}

type Route = `/api/desktop/coding-agent/${'events' | 'pending' | 'consume'}`;

/** Only a row without an id is left out. Any other has to be consumed, whatever it contains. */
function readRow(row: UnknownRecord): CodingAgentEvent[] {
  const { id, data, response } = row;
  if (typeof id !== 'string') return [];
  return [
    {
      id,
      from: textField(row, 'from') ?? '',
      sessionRef: textField(row, 'sessionRef') ?? '',
      type: textField(row, 'type') ?? '',
      data: isRecord(data) ? data : {},
      ...(isRecord(response) && { response }),
    },
  ];
}
