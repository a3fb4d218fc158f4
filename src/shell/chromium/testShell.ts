import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import type { DesktopShell, ShellWindow } from '../types.ts';
import { createChromiumShell } from './chromiumShell.ts';

/** A headless shell and a small web site, for the tests of one file. */
export interface TestShell {
  readonly shell: DesktopShell;
  /** The site's address, and another one of the same site that makes it a second origin. */
  readonly site: string;
  readonly otherSite: string;
  /** The program's data. */
  readonly folder: string;
  /** Paths that the site has been asked for since the last call. */
  takeRequests(): string[];
  /** A window with the test's bridge script, showing that path of the site. */
  open(path: string): Promise<ShellWindow>;
  close(): Promise<void>;
}

/** Lends the page all that a bridge script can do. */
const BRIDGE_SCRIPT = `
  const { argv, invoke, send, on, lend } = kelvoBridgeHost;
  lend('bridge', { argv, invoke, send, on, nested: { twice: (number) => () => 2 * number } });`;

/** `switches` are the browser's; a file that one needs goes into the folder. */
export async function openTestShell(
  switches: (place: { folder: string }) => string[] = () => [],
): Promise<TestShell> {
  const folder = mkdtempSync(join(tmpdir(), 'kelvo-shell-'));
  const preload = join(folder, 'bridge.js');
  writeFileSync(preload, BRIDGE_SCRIPT);

  let requests: string[] = [];
  const server = createServer((request, response) => {
    const path = request.url ?? '';
    if (path !== '/favicon.ico') requests.push(path);
    const headers: Record<string, string> = { 'content-type': 'text/html' };
    if (path === '/sandboxed') headers['content-security-policy'] = 'sandbox allow-scripts';
    if (path === '/leaving') headers['location'] = `${otherSite}/elsewhere`;
    response.writeHead(path === '/leaving' ? 302 : 200, headers);
    response.end('<title>Test</title><script>var bridgeAtStart = typeof bridge</script>');
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const site = `http://127.0.0.1:${port}`;
  const otherSite = `http://localhost:${port}`;

  let onExit!: () => void;
  const exited = new Promise<void>((resolve) => (onExit = resolve));
  const shell = createChromiumShell({
    env: { ...process.env, KELVO_USER_DATA: folder, KELVO_HEADLESS: '1' },
    switches: switches({ folder }),
    exit: onExit,
  });
  // The program goes on without a window between two tests.
  shell.app.on('window-all-closed', () => undefined);

  return {
    shell,
    site,
    otherSite,
    folder,
    takeRequests() {
      const taken = requests;
      requests = [];
      return taken;
    },
    async open(path) {
      const window = shell.createWindow({
        webPreferences: { preload, additionalArguments: ['--test-argument'] },
      });
      await window.loadURL(site + path);
      return window;
    },
    async close() {
      shell.app.quit();
      await exited;
      server.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
