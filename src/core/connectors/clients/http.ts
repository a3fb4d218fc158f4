import { httpRequest } from '../../../shared/http.ts';
import { asRecord, type UnknownRecord } from '../../../shared/input.ts';

/** The part of the platform's response that the clients read. */
interface HttpResponse {
  /** A status from 200 to 299. */
  readonly ok: boolean;
  readonly status: number;
  readonly headers: { get(name: string): string | null };
  json(): Promise<unknown>;
  text(): Promise<string>;
  arrayBuffer(): Promise<ArrayBuffer>;
}

/** The one thing that a work tool's client needs. Fails only when no response arrives. */
export type HttpFetch = (
  url: string,
  request?: {
    readonly method?: 'GET' | 'POST';
    readonly headers?: Readonly<Record<string, string>>;
    readonly body?: string;
  },
) => Promise<HttpResponse>;

/** A meeting goes on: an answer that takes longer is of no use to anybody. */
const TIMEOUT_MS = 20_000;

/** The platform's own client, with a time limit over each whole exchange. */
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

/** The tools tell failures apart by the number in the message. */
export class StatusError extends Error {
  readonly status: number;

  constructor(failure: string, status: number) {
    super(`${failure}${status}`);
    this.status = status;
  }
}

/** The record that the service answers; any status but a success fails with a `StatusError`. */
export async function fetchRecord(
  fetchImpl: HttpFetch,
  failure: string,
  ...[url, request]: Parameters<HttpFetch>
): Promise<UnknownRecord> {
  const response = await fetchImpl(url, request);
  if (!response.ok) throw new StatusError(failure, response.status);
  return asRecord(await response.json());
}
