import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';

import { errorText } from './errors.ts';
import { parseJson } from './input.ts';

export interface LoopbackRequest {
  /** The variable parts of the path, by name. */
  readonly params: Readonly<Record<string, string>>;
  /** Returns the query's value, or undefined if it is missing or given more than once. */
  query(name: string): string | undefined;
  /** Returns the integer at the start of the query's value, such as 12 for "12abc". */
  queryInteger(name: string): number | undefined;
  /** The JSON body as unknown input. */
  readonly body: unknown;
}

export interface LoopbackReply {
  readonly status: number;
  readonly json: unknown;
}

export interface LoopbackRoute {
  readonly method: 'GET' | 'POST' | 'DELETE';
  /** For example `/api/repos/:id/refresh`. */
  readonly path: string;
  readonly answer: (request: LoopbackRequest) => LoopbackReply | Promise<LoopbackReply>;
}

interface LoopbackServerOptions {
  /** The prefix of its log lines. */
  readonly name: string;
  readonly defaultPort: number;
  /** The pages that may call it. Programs that send no origin may too. */
  readonly allowedOrigins: readonly string[];
  readonly routes: readonly LoopbackRoute[];
  /** Whether to log that a page was refused. */
  readonly logsRefusals?: boolean;
}

export interface LoopbackServer {
  /** Returns a server with these routes that isn't listening yet. */
  create(): Server;
  /**
   * Resolves to the port once it is listening. Only one server runs at a time, so a second start does
   * nothing.
   */
  start(options?: { readonly port?: number }): Promise<number>;
  stop(): Promise<void>;
  isRunning(): boolean;
}

const LOOPBACK = '127.0.0.1';
const LOOPBACK_NAMES = [LOOPBACK, 'localhost'];
const MAX_BODY_BYTES = 100_000;

export const jsonReply = (json: unknown, status = 200): LoopbackReply => ({ status, json });

export const errorReply = (
  status: number,
  code: string,
  message: string,
  details?: string,
): LoopbackReply => ({
  status,
  json: { error: { code, message, ...(details !== undefined && { details }) } },
});

/** Creates an HTTP server for pages of the web app in a browser, and for programs on this machine. */
export function createLoopbackServer(options: LoopbackServerOptions): LoopbackServer {
  const log = (message: string) => console.log(`[${options.name}] ${message}`);
  let running: { readonly server: Server; readonly listening: Promise<number> } | undefined;

  function create(): Server {
    const isLogged = process.env['NODE_ENV'] === 'development';
    return createServer((request, response) => {
      void answer(options, request, response, isLogged ? log : undefined);
    });
  }

  return {
    create,
    start({ port } = {}) {
      const requestedPort = port || options.defaultPort;
      if (running) {
        log('Server already running');
        return Promise.resolve(requestedPort);
      }
      const server = create();
      const listening = listen(server, requestedPort).then(
        () => {
          log(`Running on http://${LOOPBACK}:${requestedPort}`);
          return requestedPort;
        },
        (error: NodeJS.ErrnoException) => {
          running = undefined;
          const isTaken = error.code === 'EADDRINUSE';
          const failure = isTaken ? new Error(`Port ${requestedPort} is already in use`) : error;
          const label = isTaken ? '' : 'Server error: ';
          console.error(`[${options.name}] ${label}${errorText(failure)}`);
          throw failure;
        },
      );
      running = { server, listening };
      return listening;
    },
    async stop() {
      const stopping = running;
      if (!stopping) return;
      await stopping.listening.catch(() => undefined);
      await new Promise((resolve) => stopping.server.close(resolve));
      if (running !== stopping) return;
      running = undefined;
      log('Server stopped');
    },
    isRunning: () => running !== undefined,
  };
}

function listen(server: Server, port: number): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, LOOPBACK, resolve);
  });
}

async function answer(
  options: LoopbackServerOptions,
  request: IncomingMessage,
  response: ServerResponse,
  log: ((message: string) => void) | undefined,
): Promise<void> {
  let reply: LoopbackReply;
  try {
    const { origin } = request.headers;
    if (!isLoopbackHost(request.headers.host) || !isAllowed(origin, options.allowedOrigins)) {
      if (options.logsRefusals) console.error(`[${options.name}] Error: Origin not allowed`);
      reply = errorReply(403, 'CORS_ERROR', 'Origin not allowed');
    } else {
      const url = new URL(request.url ?? '/', `http://${LOOPBACK}`);
      log?.(`${request.method} ${url.pathname}`);
      if (origin !== undefined) allowOrigin(response, origin);
      if (origin !== undefined && request.method === 'OPTIONS') {
        response.writeHead(204).end();
        return;
      }
      reply = await route(options.routes, request, url);
    }
  } catch (error) {
    console.error(`[${options.name}] Error:`, errorText(error));
    reply = errorReply(500, 'INTERNAL_ERROR', 'Internal server error');
  }
  response.writeHead(reply.status, { 'content-type': 'application/json; charset=utf-8' });
  response.end(JSON.stringify(reply.json));
}

/** If a page makes its own host name point here, the request has that name and no origin. */
export function isLoopbackHost(host: string | undefined): boolean {
  return host !== undefined && LOOPBACK_NAMES.includes(host.replace(/:\d+$/, '').toLowerCase());
}

function isAllowed(origin: string | undefined, allowed: readonly string[]): boolean {
  return origin === undefined || allowed.includes(origin);
}

function allowOrigin(response: ServerResponse, origin: string): void {
  response.setHeader('access-control-allow-origin', origin);
  response.setHeader('access-control-allow-credentials', 'true');
  response.setHeader('access-control-allow-methods', 'GET, POST, DELETE');
  response.setHeader('access-control-allow-headers', 'content-type');
  response.setHeader('vary', 'Origin');
}

async function route(
  routes: readonly LoopbackRoute[],
  request: IncomingMessage,
  url: URL,
): Promise<LoopbackReply> {
  for (const { method, path, answer: answerRoute } of routes) {
    const params = method === request.method && matchPath(path, url.pathname);
    if (!params) continue;
    const query = (name: string) => {
      const values = url.searchParams.getAll(name);
      return values.length === 1 ? values[0] : undefined;
    };
    return answerRoute({
      params,
      query,
      queryInteger(name) {
        const value = Number.parseInt(query(name) ?? '', 10);
        return Number.isNaN(value) ? undefined : value;
      },
      body: await readJson(request),
    });
  }
  return errorReply(404, 'NOT_FOUND', 'Endpoint not found');
}

/** Returns the variable parts of the route's path, or undefined if the path doesn't match. */
function matchPath(route: string, path: string): Record<string, string> | undefined {
  const expected = route.split('/');
  const segments = path.split('/');
  if (expected.length !== segments.length) return undefined;
  const params: Record<string, string> = {};
  for (const [index, part] of expected.entries()) {
    const value = segments[index] ?? '';
    if (part.startsWith(':') && value) params[part.slice(1)] = decodeURIComponent(value);
    else if (part !== value) return undefined;
  }
  return params;
}

async function readJson(request: IncomingMessage): Promise<unknown> {
  if (!/^application\/json\b/i.test(request.headers['content-type'] ?? '')) return undefined;
  const chunks: Buffer[] = [];
  let size = 0;
  // Leaving the loop early must not close the connection, because the reply still has to be sent.
  const body: AsyncIterable<Buffer> = request.iterator({ destroyOnReturn: false });
  for await (const chunk of body) {
    size += chunk.length;
    if (size > MAX_BODY_BYTES) break;
    chunks.push(chunk);
  }
  if (size > MAX_BODY_BYTES) {
    // Any remaining bytes would get in the way of the connection's next request.
    request.resume();
    throw new Error('the body is too large');
  }
  const text = Buffer.concat(chunks).toString('utf8');
  const json = parseJson(text);
  if (text && json === undefined) throw new Error('the body is not JSON');
  return json;
}
