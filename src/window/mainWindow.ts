import { probeCorpusBridge } from '../capture/corpusBridgeProbe.ts';
import { bakeoffRecordEnabled } from '../capture/recordingSwitches.ts';
import { errorText } from '../shared/errors.ts';
import type { DesktopShell, ShellWindow } from '../shell/types.ts';
import { appOriginArg, isTrustedAppUrl } from '../trust/appOrigin.ts';
import { APP_ENTRY_PATH, type AppRuntime } from '../trust/appRuntime.ts';
import { requestAudioPermissions } from './audioPermissions.ts';
import { forwardConsole } from './consoleForwarding.ts';
import { hardenAppWindow } from './hardenAppWindow.ts';
import { offlinePageUrl, WINDOW_BACKGROUND } from './offlinePage.ts';

export interface MainWindowOptions {
  readonly shell: DesktopShell;
  readonly runtime: AppRuntime;
  /** The built script that lends the page its bridge. */
  readonly pageScriptPath: string;
  readonly codingPageUrl: string;
  /** Called when the page was replaced, reloaded or has crashed: whatever it ran has ended. */
  readonly onPageGone: () => void;
  /** Shows what a user has to be told before a first capture, over the new window. */
  readonly presentDisclosure: (window: ShellWindow) => void;
}

/** The one window that shows the web app. */
export interface MainWindow {
  current(): ShellWindow | undefined;
  /** Creates and loads the window; done when the web app or the offline page is up. */
  open(): Promise<void>;
}

export function createMainWindow(options: MainWindowOptions): MainWindow {
  const { shell, runtime, codingPageUrl } = options;
  const entryUrl = `${runtime.webAppUrl}${APP_ENTRY_PATH}`;
  let current: ShellWindow | undefined;

  async function open(): Promise<void> {
    const window = shell.createWindow({
      width: 1200,
      height: 800,
      minWidth: 800,
      minHeight: 600,
      backgroundColor: WINDOW_BACKGROUND,
      titleBarStyle: 'default',
      webPreferences: {
        nodeIntegration: false,
        contextIsolation: true,
        sandbox: true,
        preload: options.pageScriptPath,
        additionalArguments: [appOriginArg(runtime.appOrigin)],
      },
    });
    current = window;
    window.on('closed', () => {
      if (current === window) current = undefined;
    });
    const page = window.webContents;
    hardenAppWindow(window, {
      appOrigin: runtime.appOrigin,
      codingPageUrl,
      openExternal: (url) => shell.openExternal(url),
    });
    page.on('did-finish-load', () => {
      // The offline page is lent nothing, and that is no disagreement.
      if (!isTrustedAppUrl(page.getURL(), runtime.appOrigin)) return;
      void probeCorpusBridge(page, { expected: bakeoffRecordEnabled() });
    });
    for (const event of ['did-navigate', 'render-process-gone', 'destroyed'] as const) {
      page.on(event, options.onPageGone);
    }
    if (runtime.isDev) {
      forwardConsole(page);
      console.log('[KELVO Desktop] Renderer console forwarding enabled');
    }
    page.on('will-navigate', (navigation) => {
      // The offline page's Retry: as a load of the program's own it may fail once more.
      if (!page.getURL().startsWith('data:')) return;
      navigation.preventDefault();
      void loadWebApp(window);
    });
    if (!runtime.isTestMode) options.presentDisclosure(window);
    await loadWebApp(window);
  }

  /** Loads the entry page, or the offline page in its place. */
  async function loadWebApp(window: ShellWindow): Promise<void> {
    try {
      await window.loadURL(entryUrl);
    } catch (error) {
      if (window.isDestroyed()) return;
      console.error('Failed to load web app:', errorText(error));
      window.loadURL(offlinePageUrl(runtime.webAppUrl, entryUrl)).catch(() => undefined);
      return;
    }
    requestAudioPermissions(shell, runtime).catch((error: unknown) => {
      console.warn('[KELVO Desktop] Could not ask for audio permissions:', errorText(error));
    });
    if (runtime.isDev) window.webContents.openDevTools();
  }

  return { current: () => current, open };
}
