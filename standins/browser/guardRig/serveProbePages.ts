import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

import { LURE_PAGES } from './lurePages.ts';
import { TRAP_PAGES } from './trapPages.ts';

export const PROBE_PAGES: Readonly<Record<string, string>> = { ...TRAP_PAGES, ...LURE_PAGES };

export interface ProbePages {
  readonly host: string;
  url(page: string): string;
  close(): Promise<void>;
}

export async function serveProbePages(): Promise<ProbePages> {
  const server = createServer((request, response) => {
    const name = new URL(request.url ?? '/', 'http://probe').pathname.slice(1);
    const page = Object.hasOwn(PROBE_PAGES, name) ? PROBE_PAGES[name] : undefined;
    response
      .writeHead(page === undefined ? 404 : 200, { 'content-type': 'text/html' })
      .end(page ?? 'not found');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return {
    host: '127.0.0.1',
    url: (page) => `http://127.0.0.1:${port}/${page}`,
    async close() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}
