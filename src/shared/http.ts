import { clampTimerMs } from './env.ts';
import { errorText } from './errors.ts';
import { parseJson } from './input.ts';
import { toJson } from './longTexts.ts';
import { maskSecrets } from './maskSecrets.ts';

export type FetchFn = typeof globalThis.fetch;

export interface HttpRequest {
  url: string;
  method?: 'GET' | 'POST';
  /** Sent as bearer; an empty one is not sent. */
  token?: string | undefined;
  /** Sent as JSON. */
  json?: unknown;
  timeoutMs: number;
}

/** A reply of any status, or the reason why there is none. */
export type HttpResult =
  | {
      readonly ok: boolean;
      readonly status: number;
      readonly text: string;
      /** The body as JSON, or none when it is not JSON. */
      readonly json: unknown;
    }
  | {
      readonly ok: false;
      readonly status: 0;
      readonly reason: 'timeout' | 'network';
      readonly error: string;
    };

/** One request with a time-out over the whole exchange, body included. Never rejects. */
export async function httpRequest(fetchFn: FetchFn, request: HttpRequest): Promise<HttpResult> {
  const timeout = new AbortController();
  const timer = setTimeout(() => timeout.abort(), clampTimerMs(request.timeoutMs));
  timer.unref?.();
  try {
    const headers = new Headers();
    if (request.token) headers.set('authorization', `Bearer ${request.token}`);
    if (request.json !== undefined) headers.set('content-type', 'application/json');
    const reply = await fetchFn(request.url, {
      method: request.method ?? 'GET',
      headers,
      signal: timeout.signal,
      ...(request.json === undefined ? {} : { body: toJson(request.json) }),
    });
    const text = await reply.text();
    return {
      ok: reply.ok,
      status: reply.status,
      text,
      json: parseJson(text),
    };
  } catch (error) {
    const reason = timeout.signal.aborted ? 'timeout' : 'network';
    return { ok: false, status: 0, reason, error: maskSecrets(errorText(error), [request.token]) };
  } finally {
    clearTimeout(timer);
  }
}
