import { clampTimerMs } from './env.ts';
import { errorText } from './errors.ts';
import { parseJson } from './input.ts';
import { toJson } from './longTexts.ts';
import { maskSecrets } from './maskSecrets.ts';
import { type FetchFn, withinHost } from './withinHost.ts';

export type { FetchFn };

/** Far more than any reply that the program expects. Limits how much memory an answer may take. */
export const MAX_REPLY_BYTES = 64 * 1024 * 1024;

interface HttpRequest {
  url: string;
  /** Defaults to GET. */
  method?: string | undefined;
  headers?: Readonly<Record<string, string>> | undefined;
  /** Sent as a bearer token, unless it is empty. */
  token?: string | undefined;
  /** Sent as JSON. */
  json?: unknown;
  /** Sent unchanged, instead of `json`. */
  body?: string | Uint8Array<ArrayBuffer> | undefined;
  timeoutMs: number;
  /** A longer reply fails with `size`. Defaults to 64 MB. */
  maxBytes?: number | undefined;
  /** Aborts the request from outside. */
  signal?: AbortSignal | undefined;
}

/** A reply with any status. */
export interface HttpReply {
  readonly ok: boolean;
  readonly status: number;
  readonly headers: Headers;
  readonly bytes: Buffer<ArrayBuffer>;
  readonly text: string;
  /** The body as JSON, or undefined if it isn't JSON. */
  readonly json: unknown;
}

/** Why there is no reply. */
interface HttpFailure {
  readonly ok: false;
  readonly status: 0;
  readonly reason: 'timeout' | 'aborted' | 'size' | 'network';
  readonly error: string;
}

type HttpResult = HttpReply | HttpFailure;

/** Makes one request, with a timeout for the whole exchange including the body. Never rejects. */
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
    const isAnonymous = body === undefined && [...headers].length === 0;
    const send = isAnonymous ? fetchFn : withinHost(fetchFn);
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

/** Returns the whole body. If it is too long, stops reading and rejects. */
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

/** The text and the JSON are only created when they are needed. An image needs neither. */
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
