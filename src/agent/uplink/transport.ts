import { requestBackEnd } from '../../shared/backEnd.ts';
import type { FetchFn } from '../../shared/http.ts';
import { isRecord, textsOf } from '../../shared/input.ts';
import type { WireEvent } from './wireEvent.ts';

interface UplinkVerdict {
  /** The ids of the events that the back end now has. */
  readonly acceptedIds: readonly string[];
  /** How many it rejected. */
  readonly rejected: number;
}

export interface UplinkTransport {
  /**
   * Resolves to undefined if nobody is signed in; nothing is sent then. Rejects without a valid answer.
   */
  post(events: readonly WireEvent[]): Promise<UplinkVerdict | undefined>;
}

const TIMEOUT_MS = 60_000;

export function createUplinkTransport(options: {
  readonly webAppUrl: string;
  readonly getToken: () => string | undefined;
  readonly fetchFn?: FetchFn | undefined;
}): UplinkTransport {
  const { webAppUrl, getToken, fetchFn = fetch } = options;
  return {
    async post(events) {
      // Read immediately, because what the events may contain was decided for this token.
      const token = getToken();
      if (!token) return undefined;
      const reply = await requestBackEnd(fetchFn, {
        baseUrl: webAppUrl,
        route: '/api/desktop/telemetry',
        method: 'POST',
        token,
        json: { events },
        timeoutMs: TIMEOUT_MS,
      });
      if (!reply.ok) {
        throw new Error(
          reply.status === 413
            ? 'telemetry uplink: 413 payload too large — batchBounds did not hold'
            : `telemetry uplink failed: ${reply.error}`,
        );
      }
      if (!isRecord(reply.json))
        throw new Error('telemetry uplink failed: no verdict in the reply');
      const { acceptedIds, rejected } = reply.json;
      return {
        acceptedIds: textsOf(acceptedIds),
        rejected: typeof rejected === 'number' ? rejected : 0,
      };
    },
  };
}
