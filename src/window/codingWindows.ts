import type { CodingPageEvent } from '../agent/codingAgent/sessions/views.ts';
import type { DesktopShell, ShellWindow } from '../shell/types.ts';
import { documentUrl } from '../trust/appOrigin.ts';
import { installNavigationGuard } from '../trust/navigationGuard.ts';
import { load, type MainWindow } from './mainWindow.ts';

interface CodingWindowsOptions {
  readonly shell: Pick<DesktopShell, 'createWindow' | 'openExternal'>;
  readonly mainWindow: MainWindow;
  readonly pageUrl: string;
  /** The web app's first page. */
  readonly entryUrl: string;
  /** The built script that exposes the bridge to the page. */
  readonly pageScriptPath: string;
  /** Whether the main window's page is recording a meeting, which would end with it. */
  readonly isCaptureActive: () => boolean;
}

/**
 * The windows that show the local coding page: the main window, and separate ones for single sessions.
 */
interface CodingWindows {
  openPage(): void;
  backToApp(): void;
  openSettings(): void;
  popOut(ref: string): void;
  /** Closes the separate windows, with everything that was typed there. */
  closeOwn(): void;
  push(event: CodingPageEvent): void;
}

export function createCodingWindows(options: CodingWindowsOptions): CodingWindows {
  const { shell, mainWindow, pageUrl, entryUrl } = options;
  /** Keyed by what they show. */
  const own = new Map<string, ShellWindow>();
  /** Where the web app has the agent's settings, which open the page. */
  let settingsUrl = entryUrl;

  const showsPage = ({ webContents }: ShellWindow) => documentUrl(webContents.getURL()) === pageUrl;

  function openOwn(query: string): void {
    const open = own.get(query);
    if (open) {
      open.focus();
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
    own.set(query, window);
    window.on('closed', () => void own.delete(query));
    installNavigationGuard(window.webContents, {
      isAllowed: (url) => documentUrl(url) === pageUrl,
      openExternal: shell.openExternal,
    });
    window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
    load(window, `${pageUrl}${query}`);
  }

  /** Shows the web app, at this address if there is one. */
  function showApp(address?: string): void {
    if (!mainWindow.current()) mainWindow.open();
    const window = mainWindow.current();
    if (!window) return;
    if (showsPage(window)) load(window, address ?? entryUrl);
    else if (address !== undefined) goWithinApp(window, address);
    window.focus();
  }

  return {
    openPage() {
      const window = mainWindow.current();
      if (window && !showsPage(window)) settingsUrl = window.webContents.getURL();
      if (window && !options.isCaptureActive()) load(window, pageUrl);
      else openOwn('');
    },
    backToApp: () => showApp(),
    openSettings: () => showApp(settingsUrl),
    popOut: (ref) => openOwn(`?ref=${encodeURIComponent(ref)}`),
    closeOwn: () => [...own.values()].forEach((window) => window.close()),
    push(event) {
      const main = mainWindow.current();
      for (const window of [...(main ? [main] : []), ...own.values()]) {
        if (!window.isDestroyed() && showsPage(window)) {
          window.webContents.send('coding-agent-page:event', event);
        }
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
