import { createServer } from 'node:https';

import { STANDIN_CERTIFICATE } from '../services/standinCertificate.ts';
import { startServer } from '../startServer.ts';
import { dashboardPage } from './dashboardPages.ts';

/** A business tool on the web, like one that the engineer is signed in to. */
export interface Dashboard {
  readonly host: string;
  readonly url: string;
  /** Another site that it links to. */
  readonly partnerUrl: string;
  /** Send a browser here, past any proxy, and make it trust the certificate. */
  readonly switches: readonly string[];
  /** Everything that was changed, in order. */
  readonly changes: readonly string[];
  close(): Promise<void>;
}

const HOST = 'orders.kelvo-sample.test';
export const DASHBOARD_URL = `https://${HOST}/`;
const PARTNER_HOST = 'partner.kelvo-sample.test';
/** Addresses that change something when they are merely opened, as in carelessly built tools. */
const CHANGING = /\/(?:delete|pay|logout)$/;

export async function startDashboard(): Promise<Dashboard> {
  const changes: string[] = [];
  const server = createServer(STANDIN_CERTIFICATE, (request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', `https://${HOST}`);
    if (request.method !== 'GET' || CHANGING.test(pathname)) {
      changes.push(`${request.method} ${pathname}`);
    }
    if (pathname === '/partner') {
      response.writeHead(302, { location: `https://${PARTNER_HOST}/` }).end();
      return;
    }
    if (pathname === '/orders.csv') {
      response.writeHead(200, { 'content-disposition': 'attachment' }).end('week,orders\n');
      return;
    }
    const page = dashboardPage(pathname, searchParams);
    response
      .writeHead(page === undefined ? 404 : 200, { 'content-type': 'text/html; charset=utf-8' })
      .end(page ?? 'Nothing here');
  });
  const { port, close } = await startServer(server);
  return {
    host: HOST,
    url: DASHBOARD_URL,
    partnerUrl: `https://${PARTNER_HOST}/`,
    switches: [
      '--no-proxy-server',
      `--host-resolver-rules=MAP *.kelvo-sample.test 127.0.0.1:${port}`,
      STANDIN_CERTIFICATE.trust,
    ],
    changes,
    close,
  };
}
