import { backEndUrl } from '../../shared/backEndUrl.ts';
import { type FetchFn, httpRequest } from '../../shared/http.ts';
import { isRecord, textsOf } from '../../shared/input.ts';
import type { WireEvent } from './wireEvent.ts';

export interface UplinkVerdict {
  /** The ids of what the back end has now. */
  readonly acceptedIds: readonly string[];
  /** How many it refused. */
  readonly rejected: number;
}

export interface UplinkTransport {
  /** Gives none when nobody is signed in: nothing is sent then. Rejects without a proper answer. */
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
      // Read at once: what the events may hold was decided for it.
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
      // A hotel's sign-in page comes with a good status too.
      if (!isRecord(reply.json)) throw new Error('telemetry uplink failed: no JSON in the reply');
      const { acceptedIds, rejected } = reply.json;
      return {
        acceptedIds: textsOf(acceptedIds),
        rejected: typeof rejected === 'number' ? rejected : 0,
      };
    },
  };
}
