import {
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type ServerResponse,
} from 'node:http';
import type { Duplex } from 'node:stream';

import { parseJson } from '../../src/shared/input.ts';
import { startServer } from '../startServer.ts';

/** One request as it arrived. */
export interface SeenRequest {
  readonly method: string;
  /** Without the query. */
  readonly path: string;
  readonly query: URLSearchParams;
  readonly headers: IncomingHttpHeaders;
  readonly body: Buffer;
  /** The body as JSON, or undefined if it isn't JSON. */
  // eslint-disable-next-line typescript/no-explicit-any -- tests reach deep into it
  readonly json: any;
}

export interface HttpReply {
  readonly status: number;
  readonly headers?: Readonly<Record<string, string>>;
  /** Sent as JSON, unless it is a string or bytes. */
  readonly body: unknown;
  /** How long to wait before answering. */
  readonly delayMs?: number;
}

/** Accepts the request and never answers. */
export const HANG = 'hang';
/** Starts a successful answer and never finishes it. */
export const STALL = 'stall';
/** Accepts the request and drops the connection. */
export const DROP = 'drop';

export type Reply = HttpReply | typeof HANG | typeof STALL | typeof DROP;

export type Responder = (request: SeenRequest) => Reply | Promise<Reply>;

/** An HTTP server on the loopback interface that does what the test says. */
export interface ScriptedServer {
  /** Without a trailing slash. */
  readonly url: string;
  /** Every request so far, in order of arrival. */
  readonly requests: SeenRequest[];
  /** Answers the next requests, one each, in this order. After that, the usual answers apply again. */
  script(...steps: readonly (Reply | Responder)[]): void;
  /** Forgets the requests and the rest of the script. */
  reset(): void;
  close(): Promise<void>;
}

export interface ScriptedServerOptions {
  /** Answers the requests that the script doesn't. */
  readonly usually?: Responder;
  /** Off for a server that runs for hours, because requests contain minutes of audio. */
  readonly record?: boolean;
  /** Handles connections that become WebSockets. */
  readonly upgrade?: (request: IncomingMessage, socket: Duplex, head: Buffer) => void;
}

/**
 * When a server closes an idle connection, the client may just be using it again. On a busy machine it
 * notices too late, and its request fails.
 */
export const KEEPS_CONNECTIONS = { keepAliveTimeout: 0 };

export async function startScriptedServer({
  usually = nothingScripted,
  record = true,
  upgrade,
}: ScriptedServerOptions = {}): Promise<ScriptedServer> {
  const requests: SeenRequest[] = [];
  const steps: (Reply | Responder)[] = [];

  const server = createServer(KEEPS_CONNECTIONS, (incoming, outgoing) => {
    const chunks: Buffer[] = [];
    incoming.on('data', (chunk: Buffer) => chunks.push(chunk));
    incoming.on('error', () => outgoing.destroy());
    incoming.on('end', () => {
      const url = new URL(incoming.url ?? '/', 'http://standin');
      const body = Buffer.concat(chunks);
      const request: SeenRequest = {
        method: incoming.method ?? 'GET',
        path: url.pathname,
        query: url.searchParams,
        headers: incoming.headers,
        body,
        json: parseJson(body.toString()),
      };
      if (record) requests.push(request);
      // Some clients first check whether the server is there.
      const step = (request.method === 'HEAD' ? undefined : steps.shift()) ?? usually;
      Promise.resolve()
        .then(() => (typeof step === 'function' ? step(request) : step))
        .then((reply) => send(outgoing, reply))
        .catch((error: unknown) =>
          send(outgoing, { status: 500, body: `The stand-in failed: ${String(error)}` }),
        );
    });
  });
  if (upgrade) server.on('upgrade', upgrade);
  const { port, close } = await startServer(server);

  return {
    url: `http://127.0.0.1:${port}`,
    requests,
    script(...more) {
      steps.push(...more);
    },
    reset() {
      requests.length = 0;
      steps.length = 0;
    },
    close,
  };
}

function send(outgoing: ServerResponse, reply: Reply): void {
  if (reply === HANG) return;
  if (reply === STALL) {
    outgoing.writeHead(200, { 'content-type': 'application/json' }).write('{');
    return;
  }
  if (reply === DROP) {
    outgoing.destroy();
    return;
  }
  const { body } = reply;
  const isText = typeof body === 'string';
  const write = (): void => {
    outgoing.writeHead(reply.status, {
      'content-type': isText ? 'text/plain' : 'application/json',
      ...reply.headers,
    });
    outgoing.end(isText || Buffer.isBuffer(body) ? body : JSON.stringify(body));
  };
  if (reply.delayMs) setTimeout(write, reply.delayMs).unref();
  else write();
}

const nothingScripted: Responder = ({ method, path }) => ({
  status: 404,
  body: `Nothing is scripted for ${method} ${path}`,
});
