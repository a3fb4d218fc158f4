import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { installPermissionPolicy } from '../../trust/permissionPolicy.ts';
import { guardMessageRouter } from '../../trust/senderGuard.ts';
import type { DesktopShell, ShellWindow } from '../types.ts';
import { createChromiumShell } from './chromiumShell.ts';
import type { Page } from './page.ts';
import { borrowForFile } from './testBrowser.ts';

/** A headless shell that trusts one small web site, for the tests in one file. */
export interface TestShell {
  readonly shell: DesktopShell;
  /** The site's address, and a second address of the same site with another origin. */
  readonly site: string;
  readonly otherSite: string;
  /**
   * What the site answers for a path instead of its one small page. An address is answered with a
   * redirect.
   */
  readonly pages: Map<string, string | Promise<string>>;
  /** The program's data folder. */
  readonly folder: string;
  /** Returns the paths that have been requested from the site since the last call. */
  takeRequests(): string[];
  /** Opens a window with the test's bridge script, showing this path of the site. */
  open(path: string): Promise<ShellWindow>;
  /** Moves the mouse to this position on the page. */
  point(window: ShellWindow, at: { x: number; y: number }): Promise<void>;
  /** Presses a mouse button at this position on the page. */
  press(
    window: ShellWindow,
    at: { x: number; y: number },
    button?: 'left' | 'middle',
  ): Promise<void>;
  close(): Promise<void>;
}

const SMALL_PAGE = '<title>Test</title><script>var bridgeAtStart = typeof bridge</script>';

/** Exposes everything that a bridge script can do to the page. */
const BRIDGE_SCRIPT = `
  const { argv, invoke, send, on, expose } = kelvoBridgeHost;
  expose('bridge', { argv, invoke, send, on, nested: { twice: (number) => () => 2 * number } });`;

/**
 * Shares the other tests' browser, unless there are switches for one of its own. A file that one of them
 * needs is created in the folder.
 */
export async function openTestShell(
  switches?: (place: { folder: string }) => string[],
): Promise<TestShell> {
  const folder = mkdtempSync(join(tmpdir(), 'kelvo-shell-'));
  const preload = join(folder, 'bridge.js');
  writeFileSync(preload, BRIDGE_SCRIPT);

  const pages: TestShell['pages'] = new Map();
  let requests: string[] = [];
  const server = createServer((request, response) => {
    const path = request.url ?? '';
    if (path !== '/favicon.ico') requests.push(path);
    const headers: Record<string, string> = { 'content-type': 'text/html' };
    if (path === '/sandboxed') headers['content-security-policy'] = 'sandbox allow-scripts';
    void Promise.resolve(pages.get(path) ?? SMALL_PAGE).then((page) => {
      if (page.startsWith('http')) response.writeHead(302, { location: page }).end();
      else response.writeHead(200, headers).end(page);
    });
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const site = `http://127.0.0.1:${port}`;
  const otherSite = `http://localhost:${port}`;
  pages.set('/leaving', `${otherSite}/elsewhere`);

  let onExit!: () => void;
  const exited = new Promise<void>((resolve) => (onExit = resolve));
  const shell = createChromiumShell({
    env: { ...process.env, KELVO_USER_DATA: folder, KELVO_HEADLESS: '1' },
    ...(switches ? { switches: switches({ folder }) } : { launch: borrowForFile }),
    exit: onExit,
  });
  // The program continues without a window between two tests.
  shell.app.on('window-all-closed', () => undefined);
  guardMessageRouter(shell.ipcMain, () => ({ appOrigin: site }));
  installPermissionPolicy(shell.defaultSession(), () => site);
  shell.ipcMain.handle('echo', (_event, ...args: unknown[]) => args);

  return {
    shell,
    site,
    otherSite,
    pages,
    folder,
    takeRequests() {
      const previous = requests;
      requests = [];
      return previous;
    },
    async open(path) {
      const window = shell.createWindow({
        webPreferences: { preload, additionalArguments: ['--test-argument'] },
      });
      await window.loadURL(site + path);
      return window;
    },
    async point({ webContents }, at) {
      const browser = await (webContents as Page).ready;
      await browser.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...at });
    },
    async press({ webContents }, at, button = 'left') {
      const browser = await (webContents as Page).ready;
      for (const type of ['mousePressed', 'mouseReleased'] as const) {
        await browser.send('Input.dispatchMouseEvent', { type, ...at, button, clickCount: 1 });
      }
    },
    async close() {
      shell.app.quit();
      await exited;
      server.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** Runs scripts in the page of that window, or of another one that is passed in. */
export function scriptsIn(window: () => ShellWindow) {
  /** Returns the result of the code, run as if the user had clicked there. */
  const inPage = (code: string, shown = window()) =>
    shown.webContents.executeJavaScript(code, true);
  /** Returns the result of a promise as text. */
  const outcome = (code: string, shown = window()) =>
    inPage(`(${code}).then(() => 'done', (error) => error.message)`, shown);
  return { inPage, outcome };
}
