import { type FetchFn, httpRequest } from '../../shared/http.ts';
import { isRecord } from '../../shared/input.ts';
import type { MemoryRecord } from './localStore.ts';

/**
 * The ids of the records that the back end stored, "refused" when it turned the whole batch down, or
 * none when it did not judge them.
 */
export type SyncVerdict = readonly unknown[] | 'refused' | undefined;

export interface SyncTransport {
  /** Raises when the request fails. */
  push(records: readonly MemoryRecord[]): Promise<SyncVerdict>;
}

export interface FetchTransportOptions {
  readonly syncUrl: string;
  /** Without a token nothing is sent. */
  readonly getToken: () => Promise<string | undefined>;
  readonly fetch?: FetchFn;
}

const TIMEOUT_MS = 60_000;
/** What is wrong is what was sent. Any other failure passes, with time or with another token. */
const REFUSALS: readonly number[] = [400, 413, 422];

export function createFetchTransport(options: FetchTransportOptions): SyncTransport {
  const { syncUrl, getToken, fetch = globalThis.fetch } = options;
  return {
    async push(records) {
      const token = await getToken();
      if (!token) return undefined;
      const reply = await httpRequest(fetch, {
        url: syncUrl,
        method: 'POST',
        token,
        json: { records },
        timeoutMs: TIMEOUT_MS,
      });
      if (REFUSALS.includes(reply.status)) return 'refused';
      if (!reply.ok) {
        throw new Error(`memory sync failed: ${'reason' in reply ? reply.reason : reply.status}`);
      }
      if (reply.json == null) throw new Error('memory sync failed: no JSON in the reply');
      const acceptedIds = isRecord(reply.json) ? reply.json['acceptedIds'] : undefined;
      return Array.isArray(acceptedIds) ? acceptedIds : undefined;
    },
  };
}
