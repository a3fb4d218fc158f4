/*
 * Serves the probe pages from memory on this machine, one path for each page name. The caller
 * builds addresses with `url`, and must call `close` when done.
 */
import { createServer } from 'node:http';

import { startServer } from '../../startServer.ts';
import { LURE_PAGES } from './lurePages.ts';
import { MENU_PAGES } from './menuPages.ts';
import { TOOL_PAGES } from './toolPages.ts';
import { TRAP_PAGES } from './trapPages.ts';
import { VALUE_PAGES } from './valuePages.ts';

/**
 * If two groups used the same page name, the later one would replace the earlier one without
 * notice.
 */
export const PROBE_PAGES: Readonly<Record<string, string>> = {
  ...TRAP_PAGES,
  ...LURE_PAGES,
  ...VALUE_PAGES,
  ...TOOL_PAGES,
  ...MENU_PAGES,
};

export interface ProbePages {
  readonly host: string;
  url(page: string): string;
  close(): Promise<void>;
}

export async function serveProbePages(): Promise<ProbePages> {
  const server = createServer((request, response) => {
    // `/traps?x=1` becomes `traps`. The base is needed only because a request holds a path and no
    // full address.
    const name = new URL(request.url ?? '/', 'http://probe').pathname.slice(1);
    // Only own keys count, so a path like `/constructor` gets a 404 and not something that each
    // object inherits.
    const page = Object.hasOwn(PROBE_PAGES, name) ? PROBE_PAGES[name] : undefined;
    response
      .writeHead(page === undefined ? 404 : 200, { 'content-type': 'text/html' })
      .end(page ?? 'not found');
  });
  const { port, close } = await startServer(server);
  return {
    host: '127.0.0.1',
    url: (page) => `http://127.0.0.1:${port}/${page}`,
    close,
  };
}
