import { randomBytes } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';

import { parseJson } from '../src/shared/input.ts';
import { isLoopbackHost } from '../src/shared/loopbackServer.ts';
import type { Account } from '../standins/backEnd/accounts.ts';
import { type BackEnd, createBackEnd } from '../standins/backEnd/backEnd.ts';
import { KEEPS_CONNECTIONS } from '../standins/models/scriptedServer.ts';
import { startLocalhostServer } from '../standins/startServer.ts';
import { loadPages, type StaticFile } from './pages.ts';

interface WebServerOptions {
  /** 0 uses any free port. */
  port: number;
  /** Keeps what the back end received across restarts. */
  recordsFile?: string;
  /** A two-channel WAV file that the page can play as a meeting: the far end, then the engineer. */
  sampleMeeting?: Uint8Array;
  /**
   * Returns the model vendors that are currently replaced by prepared answers, by their usual names.
   */
  preparedVendors?: () => readonly string[];
  /** The work tools have stand-ins too, which the sample keys connect to. */
  hasWorkTools?: boolean;
  /** Opens a browser with the extension and a business tool. */
  openBrowser?: () => Promise<void>;
  /**
   * If set, nobody has to be at the window: the page plays the sample, and reports here what it heard.
   */
  onTranscript?: (text: string) => void;
}

/** What the page asks about the program's surroundings. */
export interface StandinsInfo {
  readonly accounts: readonly Account[];
  readonly preparedVendors: readonly string[];
  readonly sampleMeeting: boolean;
  readonly hasWorkTools: boolean;
  /** Nobody is at the window, so the page plays the sample meeting automatically. */
  readonly isUnattended: boolean;
}

/** How the back end responds to the program. */
type Availability =
  | 'up'
  /** Every back-end route answers 503, but the pages are still served. */
  | 'unavailable'
  /** Every connection is dropped without an answer, as if the machine were offline. */
  | 'unreachable';

export interface WebServer {
  /**
   * The web app's address. Its path is a secret, because every program and user of this machine can reach
   * the port.
   */
  readonly url: string;
  readonly port: number;
  readonly backEnd: BackEnd;
  availability: Availability;
  close(): Promise<void>;
}

/** The pages run this server's scripts, send requests to it alone, and never turn text into markup. */
const POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self'",
  "connect-src 'self'",
  'media-src data:',
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
  "trusted-types 'none'",
  "require-trusted-types-for 'script'",
].join('; ');

/**
 * Served to everybody. The program opens the terms in the user's browser, and while that starts, the
 * address is visible to all users of this machine.
 */
const PUBLIC_PATHS = ['/terms', '/assets/kelvo.css'];

/** The page loads these when it opens, and again when it needs them, then even without a connection. */
const KEPT_PATHS = ['/assets/recorderWorklet.js'];

const OLD_ADDRESS =
  'This address is no longer valid. In the Kelvo window, open Settings, then Phone, and choose \u201CPair a browser\u201D.';

const OLD_ADDRESS_PAGE = `<!doctype html>
<html lang="en">
  <title>Kelvo</title>
  <meta name="viewport" content="width=device-width, initial-scale=1" />
  <meta name="color-scheme" content="light dark" />
  <link rel="stylesheet" href="/assets/kelvo.css" />
  <main class="document">
    <h1>Kelvo has a new address</h1>
    <p>${OLD_ADDRESS}</p>
  </main>
</html>`;

const MAX_BODY_BYTES = 16 * 1024 * 1024;

/** The web app that the program's window shows, and the back end that the program connects to. */
export async function startWebServer(options: WebServerOptions): Promise<WebServer> {
  const { sampleMeeting, preparedVendors = () => [], onTranscript } = options;
  const secret = randomBytes(8).toString('hex');
  const backEnd = await createBackEnd({
    recordsFile: options.recordsFile,
    // The database's client allows no path.
    getDatabaseUrl: () => `http://localhost:${port}?ns=${secret}`,
  });
  /** Bundled again whenever a document is loaded, so that edits show up. */
  let pages: ReturnType<typeof loadPages> | undefined;

  const server = createServer(KEEPS_CONNECTIONS, (request, response) => {
    if (webServer.availability === 'unreachable') {
      request.socket.destroy();
      return;
    }
    answer(request, response).catch(() => {
      if (response.headersSent) response.destroy();
      else sendJson(response, 500, { error: 'The web server failed' });
    });
  });

  const answer = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const { pathname: path, searchParams } = new URL(request.url ?? '/', 'http://localhost');
    const isKnown = path.startsWith(`/${secret}/`);
    if (!isLoopbackHost(request.headers.host) || !(isKnown || PUBLIC_PATHS.includes(path))) {
      refuse(response, path);
      return;
    }
    const pathname = isKnown ? path.slice(secret.length + 1) : path;
    if (pathname === '/sample/meeting.wav') {
      sendFile(response, sampleMeeting && { type: 'audio/wav', body: sampleMeeting });
      return;
    }
    if (!pathname.startsWith('/api/')) {
      if (!pages || !pathname.includes('.')) pages = loadPages();
      const caching = KEPT_PATHS.includes(pathname) ? 'max-age=31536000' : 'no-cache';
      sendFile(response, (await pages).get(pathname), caching);
      return;
    }
    if (pathname === '/api/standins') {
      const info: StandinsInfo = {
        accounts: backEnd.accounts,
        preparedVendors: preparedVendors(),
        sampleMeeting: sampleMeeting !== undefined,
        hasWorkTools: options.hasWorkTools === true,
        isUnattended: onTranscript !== undefined,
      };
      sendJson(response, 200, info);
      return;
    }
    if (webServer.availability === 'unavailable') {
      sendJson(response, 503, { error: 'Down for a while' });
      return;
    }
    const text = await readBody(request);
    if (text === undefined) {
      sendJson(response, 413, { error: 'Too large' });
      return;
    }
    if (pathname === '/api/standins/browser') {
      await options.openBrowser?.();
      response.writeHead(options.openBrowser ? 204 : 404).end();
      return;
    }
    if (pathname === '/api/standins/transcript') {
      onTranscript?.(text);
      response.writeHead(204).end();
      return;
    }
    const reply = await backEnd.answer({
      method: request.method ?? 'GET',
      path: pathname,
      query: searchParams,
      token: /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1],
      body: parseJson(text),
    });
    if (reply.json === undefined) response.writeHead(reply.status).end();
    else sendJson(response, reply.status, reply.json);
  };

  server.on('upgrade', (request, socket, head) => {
    const query = new URLSearchParams(request.url?.split('?')[1]);
    const isKnown = query.get('ns') === secret && isLoopbackHost(request.headers.host);
    if (isKnown && webServer.availability === 'up') {
      backEnd.phone.database.upgrade(request, socket, head);
    } else socket.destroy();
  });

  const { port, close } = await startLocalhostServer(server, options.port);

  const webServer: WebServer = {
    url: `http://localhost:${port}/${secret}`,
    port,
    backEnd,
    availability: 'up',
    async close() {
      backEnd.phone.database.drop();
      await close();
    },
  };
  return webServer;
}

function refuse(response: ServerResponse, path: string): void {
  const page = { type: 'text/html; charset=utf-8', body: OLD_ADDRESS_PAGE };
  if (path.includes('/api/')) sendJson(response, 403, { error: OLD_ADDRESS });
  else sendFile(response, page, 'no-store', 403);
}

function sendFile(
  response: ServerResponse,
  file: StaticFile | undefined,
  caching = 'no-cache',
  status = 200,
): void {
  if (!file) {
    response.writeHead(404, { 'content-type': 'text/plain; charset=utf-8' }).end('Not found');
    return;
  }
  response
    .writeHead(status, {
      'content-type': file.type,
      'cache-control': caching,
      'content-security-policy': POLICY,
      'referrer-policy': 'no-referrer',
      'x-content-type-options': 'nosniff',
    })
    .end(file.body);
}

function sendJson(response: ServerResponse, status: number, value: unknown): void {
  response
    .writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-store' })
    .end(JSON.stringify(value));
}

/** Returns the request's body as a string, or undefined if it is too large. */
async function readBody(request: IncomingMessage): Promise<string | undefined> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size <= MAX_BODY_BYTES) chunks.push(chunk);
  }
  return size <= MAX_BODY_BYTES ? Buffer.concat(chunks).toString('utf8') : undefined;
}
