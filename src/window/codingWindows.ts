import type { CodingPageEvent } from '../agent/codingAgent/sessions/views.ts';
import type { DesktopShell, ShellWindow } from '../shell/types.ts';
import { documentUrl } from '../trust/appOrigin.ts';
import { installNavigationGuard } from '../trust/navigationGuard.ts';
import { load, type MainWindow } from './mainWindow.ts';

interface CodingWindowsOptions {
  readonly shell: Pick<DesktopShell, 'createWindow' | 'openExternal'>;
  readonly mainWindow: MainWindow;
  readonly pageUrl: string;
  /** The built script that exposes the bridge to the page. */
  readonly pageScriptPath: string;
}

/**
 * The windows that show the local coding page: one for all sessions, and others for single ones. It never
 * takes the place of the web app, which would lose what was typed there, an answer that is on its way, and
 * a meeting that is being recorded.
 */
interface CodingWindows {
  openPage(): void;
  backToApp(): void;
  openSettings(): void;
  popOut(ref: string): void;
  /** Closes them, with everything that was typed there. */
  closeAll(): void;
  push(event: CodingPageEvent): void;
}

export function createCodingWindows(options: CodingWindowsOptions): CodingWindows {
  const { shell, mainWindow, pageUrl } = options;
  /** Keyed by the query in their address, which says what they show. */
  const windows = new Map<string, ShellWindow>();
  /** Where the web app has the agent's settings, which open the page. */
  let settingsUrl: string | undefined;

  function open(query: string): void {
    const existing = windows.get(query);
    if (existing) {
      existing.focus();
      return;
    }
    const window = shell.createWindow({
      width: 1100,
      height: 760,
      title: 'Kelvo — coding agent',
      webPreferences: {
        nodeIntegration: false,
        contextIsolation: true,
        sandbox: true,
        preload: options.pageScriptPath,
      },
    });
    windows.set(query, window);
    window.on('closed', () => void windows.delete(query));
    installNavigationGuard(window.webContents, {
      isAllowed: (url) => documentUrl(url) === pageUrl,
      openExternal: shell.openExternal,
    });
    window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
    load(window, `${pageUrl}${query}`);
  }

  function showApp(): ShellWindow | undefined {
    if (!mainWindow.current()) mainWindow.open();
    const window = mainWindow.current();
    window?.focus();
    return window;
  }

  return {
    openPage() {
      settingsUrl = mainWindow.current()?.webContents.getURL();
      open('');
    },
    backToApp: () => void showApp(),
    openSettings() {
      const window = showApp();
      if (window && settingsUrl) goWithinApp(window, settingsUrl);
    },
    popOut: (ref) => open(`?ref=${encodeURIComponent(ref)}`),
    closeAll: () => [...windows.values()].forEach((window) => window.close()),
    push(event) {
      for (const window of windows.values()) {
        if (!window.isDestroyed()) window.webContents.send('coding-agent-page:event', event);
      }
    },
  };
}

/** Changes only the fragment. Loading the web app again would interrupt its current work. */
function goWithinApp({ webContents }: ShellWindow, address: string): void {
  const { pathname, hash } = new URL(address);
  const isThere = `location.pathname === ${JSON.stringify(pathname)}`;
  webContents
    .executeJavaScript(`if (${isThere}) location.hash = ${JSON.stringify(hash)}`)
    .catch(() => undefined);
}
