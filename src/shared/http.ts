import { clampTimerMs } from './env.ts';
import { errorText } from './errors.ts';
import { parseJson } from './input.ts';
import { toJson } from './longTexts.ts';
import { maskSecrets } from './maskSecrets.ts';
import { type FetchFn, withinHost } from './withinHost.ts';

export type { FetchFn };

/** Far above any reply that the program expects: what an answer may take of its memory. */
export const MAX_REPLY_BYTES = 64 * 1024 * 1024;

export interface HttpRequest {
  url: string;
  /** GET unless given. */
  method?: string | undefined;
  headers?: Readonly<Record<string, string>> | undefined;
  /** Sent as bearer; an empty one is not sent. */
  token?: string | undefined;
  /** Sent as JSON. */
  json?: unknown;
  /** Sent as it is, in place of `json`. */
  body?: string | Uint8Array<ArrayBuffer> | undefined;
  timeoutMs: number;
  /** A longer reply fails with `size`; 64 MB unless given. */
  maxBytes?: number | undefined;
  /** Ends the request from outside. */
  signal?: AbortSignal | undefined;
}

/** A reply of any status. */
export interface HttpReply {
  readonly ok: boolean;
  readonly status: number;
  readonly headers: Headers;
  readonly bytes: Buffer<ArrayBuffer>;
  readonly text: string;
  /** The body as JSON, or none when it is not JSON. */
  readonly json: unknown;
}

/** Why there is no reply. */
export interface HttpFailure {
  readonly ok: false;
  readonly status: 0;
  readonly reason: 'timeout' | 'aborted' | 'size' | 'network';
  readonly error: string;
}

export type HttpResult = HttpReply | HttpFailure;

/** One request with a time-out over the whole exchange, body included. Never rejects. */
export async function httpRequest(fetchFn: FetchFn, request: HttpRequest): Promise<HttpResult> {
  const exchange = new AbortController();
  let reason: HttpFailure['reason'] = 'network';
  const end = (why: HttpFailure['reason']) => {
    if (exchange.signal.aborted) return;
    reason = why;
    exchange.abort();
  };
  const onAbort = () => end('aborted');
  const timer = setTimeout(() => end('timeout'), clampTimerMs(request.timeoutMs));
  timer.unref?.();
  request.signal?.addEventListener('abort', onAbort);
  if (request.signal?.aborted) onAbort();
  try {
    const headers = new Headers(request.headers);
    if (request.token) headers.set('authorization', `Bearer ${request.token}`);
    if (request.json !== undefined) headers.set('content-type', 'application/json');
    const body = request.json === undefined ? request.body : toJson(request.json);
    const isAnybodys = body === undefined && [...headers].length === 0;
    const send = isAnybodys ? fetchFn : withinHost(fetchFn);
    const reply = await send(request.url, {
      method: request.method ?? 'GET',
      headers,
      signal: exchange.signal,
      ...(body === undefined ? {} : { body }),
    });
    const bytes = await readBody(reply, request.maxBytes, () => end('size'));
    return new WholeReply(reply, bytes);
  } catch (error) {
    const known = [request.token, ...Object.values(request.headers ?? {})];
    return { ok: false, status: 0, reason, error: maskSecrets(errorText(error), known) };
  } finally {
    clearTimeout(timer);
    request.signal?.removeEventListener('abort', onAbort);
  }
}

/** The whole body. Rejects when it is too long, and reads no further. */
export async function readBody(
  reply: Response,
  maxBytes = MAX_REPLY_BYTES,
  onTooLong?: () => void,
): Promise<Buffer<ArrayBuffer>> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of reply.body ?? []) {
    length += chunk.length;
    if (length > maxBytes) {
      onTooLong?.();
      throw new Error(`the reply is longer than ${maxBytes} bytes`);
    }
    chunks.push(chunk);
  }
  return Buffer.concat(chunks, length);
}

/** Text and JSON are made when they are first asked for: a picture needs neither. */
class WholeReply implements HttpReply {
  readonly ok: boolean;
  readonly status: number;
  readonly headers: Headers;
  readonly bytes: Buffer<ArrayBuffer>;
  #text: string | undefined;
  #json: { readonly value: unknown } | undefined;

  constructor(reply: Response, bytes: Buffer<ArrayBuffer>) {
    this.ok = reply.ok;
    this.status = reply.status;
    this.headers = reply.headers;
    this.bytes = bytes;
  }

  get text(): string {
    return (this.#text ??= new TextDecoder().decode(this.bytes));
  }

  get json(): unknown {
    return (this.#json ??= { value: parseJson(this.text) }).value;
  }
}
