import { type FetchFn, httpRequest } from './http.ts';

type Route = `/api/${string}`;

export interface BackEndRequest {
  /** The address of the web app, which is also the back end's, or that of the relay. */
  readonly baseUrl: string;
  readonly route: Route;
  /** Defaults to GET. */
  readonly method?: 'GET' | 'POST';
  readonly token?: string | undefined;
  readonly json?: unknown;
  readonly timeoutMs?: number | undefined;
  readonly maxBytes?: number;
  /**
   * For a route whose reply may be empty. An empty reply could come from anybody, so this other route,
   * which always returns JSON, is then read as proof that the back end can be reached.
   */
  readonly provenBy?: Route;
}

export type BackEndReply =
  /** The JSON is only undefined for a route whose reply may be empty. */
  | { readonly ok: true; readonly json: unknown }
  | {
      readonly ok: false;
      /** 0 if the back end didn't answer. */
      readonly status: number;
      /** The status, or why there is no answer. */
      readonly error: string;
    };

const TIMEOUT_MS = 30_000;

/**
 * Makes one request to the back end. The only place that decides whether a reply is the back end's own:
 * until somebody has signed in to a guest network, it answers everything itself, often with status 200.
 * Never rejects.
 */
export async function requestBackEnd(
  fetchFn: FetchFn,
  request: BackEndRequest,
): Promise<BackEndReply> {
  const { baseUrl, route, provenBy, timeoutMs = TIMEOUT_MS, ...rest } = request;
  const url = `${baseUrl.replace(/(?<!\/)\/+$/, '')}${route}`;
  const reply = await httpRequest(fetchFn, { ...rest, url, timeoutMs });
  if ('error' in reply) return { ok: false, status: 0, error: reply.error };
  const { ok, status, json } = reply;
  if (!ok) return { ok, status, error: String(status) };
  if (json !== undefined) return { ok, json };
  const isWebPage = /^\s*</.test(reply.text);
  if (!provenBy || isWebPage) return { ok: false, status: 0, error: 'the reply is not JSON' };
  const proof = await requestBackEnd(fetchFn, {
    baseUrl,
    route: provenBy,
    token: request.token,
    timeoutMs,
  });
  return proof.ok ? { ok, json } : proof;
}
