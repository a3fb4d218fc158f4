import type { SignedInAccount } from '../../../data/account/signedInAccount.ts';
import { type BackEndReply, type BackEndRequest, requestBackEnd } from '../../../shared/backEnd.ts';
import type { FetchFn } from '../../../shared/http.ts';
import type { UserId } from '../../../shared/ids.ts';
import {
  asRecord,
  isRecord,
  recordsOf,
  textField,
  type UnknownRecord,
} from '../../../shared/input.ts';
import type { CodingAgentEvent, DesktopRow } from '../record/relayContract.ts';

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

const ROUTES = '/api/desktop/coding-agent';

export function createCodingRelay(options: CodingRelayOptions): CodingRelay {
  const { relayUrl, account, fetchFn = fetch } = options;

  async function call(
    request: Pick<BackEndRequest, 'route' | 'token' | 'json' | 'provenBy'>,
  ): Promise<BackEndReply> {
    const method = request.json ? 'POST' : 'GET';
    const reply = await requestBackEnd(fetchFn, { ...request, baseUrl: relayUrl, method });
    const what = `[coding-agent] relay ${method} ${request.route}`;
    if (!reply.ok && reply.status > 0) console.warn(`${what} → ${reply.status}`);
    else if (!reply.ok) console.warn(`${what} failed:`, reply.error);
    return reply;
  }

  return {
    async post(userId, { clientId, sessionRef, type, data }) {
      const token = await account.tokenFor(userId);
      if (!token) return null;
      const row = { clientId, sessionRef, type, data };
      const reply = await call({ route: `${ROUTES}/events`, token, json: row });
      return (reply.ok && textField(asRecord(reply.json)['event'], 'id')) || null;
    },

    async pending() {
      const now = account.current();
      if (!now) return undefined;
      const reply = await call({ route: `${ROUTES}/pending`, token: now.token });
      if (!reply.ok) return undefined;
      const { events } = asRecord(reply.json);
      return { userId: now.userId, events: recordsOf(events).flatMap(readRow) };
    },

    async consume(userId, ids) {
      if (ids.length === 0) return true;
      const token = await account.tokenFor(userId);
      if (!token) return false;
      const reply = await call({
        route: `${ROUTES}/consume`,
        token,
        json: { ids },
        provenBy: `${ROUTES}/pending`,
      });
      return reply.ok;
    },
  };
}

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
