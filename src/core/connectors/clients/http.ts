import { httpRequest } from '../../../shared/http.ts';
import { asRecord, type UnknownRecord } from '../../../shared/input.ts';

/** The parts of the platform's response that the clients read. */
interface HttpResponse {
  /** Whether the status is between 200 and 299. */
  readonly ok: boolean;
  readonly status: number;
  readonly headers: { get(name: string): string | null };
  json(): Promise<unknown>;
  text(): Promise<string>;
  arrayBuffer(): Promise<ArrayBuffer>;
}

/** All that a work tool's client needs. Rejects only if no response arrives. */
export type HttpFetch = (
  url: string,
  request?: {
    readonly method?: 'GET' | 'POST';
    readonly headers?: Readonly<Record<string, string>>;
    readonly body?: string;
  },
) => Promise<HttpResponse>;

/** During a meeting, an answer that takes longer is no use to anybody. */
const TIMEOUT_MS = 20_000;

/** Returns the platform's own `fetch`, with a time limit for the whole exchange. */
export function globalFetch(timeoutMs: number = TIMEOUT_MS): HttpFetch {
  return async (url, request) => {
    const reply = await httpRequest(fetch, { url, ...request, timeoutMs });
    if ('reason' in reply) {
      const isLate = reply.reason === 'timeout';
      throw new Error(isLate ? `no answer within ${timeoutMs / 1000} seconds` : reply.error);
    }
    const { ok, status, headers, bytes } = reply;
    return {
      ok,
      status,
      headers,
      json: async () => JSON.parse(reply.text) as unknown,
      text: async () => reply.text,
      arrayBuffer: async () => new Uint8Array(bytes).buffer,
    };
  };
}

/** The tools recognise failures by the number in the message. */
export class StatusError extends Error {
  readonly status: number;

  constructor(failure: string, status: number) {
    super(`${failure}${status}`);
    this.status = status;
  }
}

/** Returns the record in the service's answer. Any unsuccessful status throws a `StatusError`. */
export async function fetchRecord(
  fetchImpl: HttpFetch,
  failure: string,
  ...[url, request]: Parameters<HttpFetch>
): Promise<UnknownRecord> {
  const response = await fetchImpl(url, request);
  if (!response.ok) throw new StatusError(failure, response.status);
  return asRecord(await response.json());
}
