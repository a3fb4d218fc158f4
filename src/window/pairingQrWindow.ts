import type { BrowserWindow, BrowserWindowConstructorOptions } from 'electron';

import type { ProviderId } from '../models/providerIds.ts';
import type { ShellStartedNavigation, ShellWindow } from '../shell/types.ts';
import { buildPairingQrHtml } from './pairingQrPage.ts';

/** As long as a pairing code is valid at the back end. */
export const PAIRING_QR_TTL_MS = 10 * 60_000;

/** The only window that shows a pairing code, and with it the engineer's key. */
export interface PairingQrWindowController {
  isOpen(): boolean;
  close(): void;
  /** Replaces any earlier code. Resolves when the new one is on the screen. */
  show(svg: string, provider: ProviderId): Promise<void>;
}

export function pairingQrWindowOptions(mainWindow: ShellWindow): BrowserWindowConstructorOptions {
  return {
    parent: mainWindow as BrowserWindow,
    modal: false,
    width: 340,
    height: 400,
    resizable: false,
    minimizable: false,
    maximizable: false,
    fullscreenable: false,
    show: false,
    title: 'Pair your phone — KELVO',
    backgroundColor: '#ffffff',
    webPreferences: {
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      javascript: false,
      webSecurity: true,
      spellcheck: false,
      devTools: false,
      // Without "persist:", the partition exists only in memory.
      partition: 'kelvo-pairing-qr',
    },
  };
}

export function createPairingQrWindowController(
  createWindow: (options: BrowserWindowConstructorOptions) => ShellWindow,
  getParent: () => ShellWindow | undefined,
  ttlMs: number = PAIRING_QR_TTL_MS,
): PairingQrWindowController {
  let open: { readonly window: ShellWindow; readonly release: () => void } | undefined;

  function close(): void {
    const closing = open;
    if (!closing) return;
    open = undefined;
    closing.release();
    if (!closing.window.isDestroyed()) closing.window.close();
  }

  async function show(svg: string, provider: ProviderId): Promise<void> {
    close();
    const parent = getParent();
    if (!parent || parent.isDestroyed()) {
      throw new Error('No KELVO window to show the pairing code in');
    }
    const window = createWindow(pairingQrWindowOptions(parent));
    const stopWatching = onPageLeft(parent, close);
    const expiry = setTimeout(close, ttlMs);
    expiry.unref();
    const opened = {
      window,
      release() {
        clearTimeout(expiry);
        stopWatching();
      },
    };
    open = opened;
    window.on('closed', () => {
      if (open !== opened) return;
      open = undefined;
      opened.release();
    });
    try {
      lock(window);
      const html = buildPairingQrHtml(svg, provider);
      await window.loadURL(
        `data:text/html;charset=utf-8;base64,${Buffer.from(html, 'utf8').toString('base64')}`,
      );
    } catch (error) {
      // Even while it is hidden, the window contains the key.
      if (open === opened) close();
      throw error;
    }
    if (open === opened && !window.isDestroyed()) window.show();
  }

  return { isOpen: () => open !== undefined, close, show };
}

function lock(window: ShellWindow): void {
  window.webContents.on('will-navigate', (event) => event.preventDefault());
  window.webContents.on('will-redirect', (event) => event.preventDefault());
  window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
  window.setContentProtection(true);
}

/**
 * Calls back when the main window closes or shows another page. A change of only the query or the
 * fragment doesn't count. Returns a function that stops watching.
 */
function onPageLeft(mainWindow: ShellWindow, onLeft: () => void): () => void {
  const page = mainWindow.webContents;
  const shown = originAndPath(page.getURL());
  const onNavigation = (navigation: ShellStartedNavigation): void => {
    const { url, isMainFrame = true, isSameDocument = false } = navigation;
    if (isMainFrame && !(isSameDocument && originAndPath(url) === shown)) onLeft();
  };
  page.on('did-start-navigation', onNavigation);
  mainWindow.on('closed', onLeft);
  return () => {
    page.off('did-start-navigation', onNavigation);
    mainWindow.off('closed', onLeft);
  };
}

function originAndPath(url: string): string | undefined {
  if (!URL.canParse(url)) return undefined;
  const { origin, pathname } = new URL(url);
  return origin + pathname;
}
