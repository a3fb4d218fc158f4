import { backEndUrl } from '../../shared/backEndUrl.ts';
import { type FetchFn, httpRequest } from '../../shared/http.ts';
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
      const reply = await httpRequest(fetchFn, {
        url: backEndUrl(webAppUrl, '/api/desktop/telemetry'),
        method: 'POST',
        token,
        json: { events },
        timeoutMs: TIMEOUT_MS,
      });
      if (reply.status === 413) {
        throw new Error('telemetry uplink: 413 payload too large — batchBounds did not hold');
      }
      if (!reply.ok) {
        throw new Error(
          `telemetry uplink failed: ${'reason' in reply ? reply.reason : reply.status}`,
        );
      }
      // The sign-in page of a hotel's network also has status 200.
      if (!isRecord(reply.json)) throw new Error('telemetry uplink failed: no JSON in the reply');
      const { acceptedIds, rejected } = reply.json;
      return {
        acceptedIds: textsOf(acceptedIds),
        rejected: typeof rejected === 'number' ? rejected : 0,
      };
    },
  };
}
