import { requestBackEnd } from '../../shared/backEnd.ts';
import type { FetchFn } from '../../shared/http.ts';
import { isRecord } from '../../shared/input.ts';
import type { MemoryRecord } from './localStore.ts';

/**
 * The ids of the records that the back end stored, "refused" if it rejected the whole batch, or
 * undefined if it didn't decide.
 */
export type SyncVerdict = readonly unknown[] | 'refused' | undefined;

export interface SyncTransport {
  /** Rejects if the request fails. */
  push(records: readonly MemoryRecord[]): Promise<SyncVerdict>;
}

interface FetchTransportOptions {
  readonly webAppUrl: string;
  /** Without a token, nothing is sent. */
  readonly getToken: () => Promise<string | undefined>;
  readonly fetch?: FetchFn;
}

const TIMEOUT_MS = 60_000;
/** The request itself is at fault. Any other failure goes away, with time or with another token. */
const REFUSALS: readonly number[] = [400, 413, 422];

export function createFetchTransport(options: FetchTransportOptions): SyncTransport {
  const { webAppUrl, getToken, fetch = globalThis.fetch } = options;
  return {
    async push(records) {
      const token = await getToken();
      if (!token) return undefined;
      const reply = await requestBackEnd(fetch, {
        baseUrl: webAppUrl,
        route: '/api/desktop/memory/sync',
        method: 'POST',
        token,
        json: { records },
        timeoutMs: TIMEOUT_MS,
      });
      if (!reply.ok) {
        if (REFUSALS.includes(reply.status)) return 'refused';
        throw new Error(`memory sync failed: ${reply.error}`);
      }
      if (!isRecord(reply.json)) throw new Error('memory sync failed: no verdict in the reply');
      const { acceptedIds } = reply.json;
      return Array.isArray(acceptedIds) ? acceptedIds : undefined;
    },
  };
}
