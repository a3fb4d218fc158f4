import { probeCorpusBridge } from '../data/recording/corpusBridgeProbe.ts';
import { errorText } from '../shared/errors.ts';
import type { DesktopShell, ShellPage, ShellWindow } from '../shell/types.ts';
import { appOriginArg, isTrustedAppUrl } from '../trust/appOrigin.ts';
import { APP_ENTRY_PATH, type AppRuntime } from '../trust/appRuntime.ts';
import { bakeoffRecordEnabled } from '../trust/recordingSwitches.ts';
import { requestAudioPermissions } from './audioPermissions.ts';
import { forwardConsole } from './consoleForwarding.ts';
import { hardenAppWindow } from './hardenAppWindow.ts';
import { offlinePageUrl, WINDOW_BACKGROUND } from './offlinePage.ts';

interface MainWindowOptions {
  readonly shell: DesktopShell;
  readonly runtime: AppRuntime;
  /** The built script that exposes the bridge to the page. */
  readonly pageScriptPath: string;
  /**
   * Called when the page was replaced or reloaded, or has crashed. Everything that it was running has
   * ended.
   */
  readonly onPageGone: () => void;
  /** Shows, above the new window, what a user must know before their first capture. */
  readonly presentDisclosure: (window: ShellWindow) => void;
}

/** The only window that shows the web app. */
export interface MainWindow {
  current(): ShellWindow | undefined;
  /** Creates the window and starts loading the web app, or the offline page instead. */
  open(): void;
  /** Resolves when its first page is there or has failed. Work that nobody waits for starts then. */
  readonly isUp: Promise<void>;
}

const ABORTED = -3;
/** A page that crashes again this soon would never stop crashing. */
const CRASHES_AGAIN_MS = 10_000;

export function createMainWindow(options: MainWindowOptions): MainWindow {
  const { shell, runtime } = options;
  const entryUrl = `${runtime.webAppUrl}${APP_ENTRY_PATH}`;
  let current: ShellWindow | undefined;
  let resolveUp = (): void => undefined;
  const isUp = new Promise<void>((resolve) => (resolveUp = resolve));

  function open(): void {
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
      openExternal: (url) => shell.openExternal(url),
    });
    const isOnApp = () => isTrustedAppUrl(page.getURL(), runtime.appOrigin);
    const showOfflinePage = () => load(window, offlinePageUrl(runtime.webAppUrl, entryUrl));
    const loadApp = () => {
      if (isWebAddress(entryUrl)) {
        load(window, entryUrl);
        return;
      }
      // Otherwise the browser would show nothing, and the user wouldn't learn why.
      console.error(
        'Failed to load web app:',
        `'${runtime.webAppUrl}' isn't an http or https address`,
      );
      showOfflinePage();
    };
    let hasBeenUp = false;
    // Doesn't wait for the load to finish, which an image that never arrives would delay forever.
    page.on('dom-ready', () => {
      resolveUp();
      if (!hasBeenUp && isOnApp()) {
        hasBeenUp = true;
        onFirstUp(page);
      }
    });
    page.on('did-finish-load', () => {
      // The offline page isn't supposed to get the bridge, so there is nothing to compare.
      if (isOnApp()) void probeCorpusBridge(page, { expected: bakeoffRecordEnabled() });
    });
    // Reported for a load that fails, but not for one that is replaced by another, as when a page
    // redirects to its sign-in or is reloaded before it has arrived.
    page.on('did-fail-load', (_event, code, reason, url, isMainFrame) => {
      if (!isMainFrame || code === ABORTED || url.startsWith('data:')) return;
      console.error('Failed to load web app:', `${reason} (${code}) loading '${url}'`);
      showOfflinePage();
    });
    let crashedAt = -Infinity;
    page.on('render-process-gone', () => {
      console.error('[KELVO Desktop] The page has crashed');
      const isAgain = performance.now() - crashedAt < CRASHES_AGAIN_MS;
      crashedAt = performance.now();
      // Otherwise the user would be left with a window that does nothing.
      if (isAgain) showOfflinePage();
      else loadApp();
    });
    let showsApp = false;
    page.on('did-navigate', () => (showsApp = isOnApp()));
    page.on('will-redirect', ({ url, isMainFrame = true }) => {
      // The guard has opened a sign-in in the user's browser. Without a page here, there would be no
      // way back.
      const isOutside = !isTrustedAppUrl(url, runtime.appOrigin);
      if (isMainFrame && isOutside && !showsApp) showOfflinePage();
    });
    for (const event of ['did-navigate', 'render-process-gone', 'destroyed'] as const) {
      page.on(event, options.onPageGone);
    }
    if (runtime.isDev) {
      forwardConsole(page);
      console.log('[KELVO Desktop] Renderer console forwarding enabled');
    }
    page.on('will-navigate', (navigation) => {
      // The offline page's Retry. Since the program makes this load itself, it may fail again.
      if (!page.getURL().startsWith('data:')) return;
      navigation.preventDefault();
      loadApp();
    });
    if (!runtime.isTestMode) options.presentDisclosure(window);
    loadApp();
  }

  function onFirstUp(page: ShellPage): void {
    requestAudioPermissions(shell, runtime).catch((error: unknown) => {
      console.warn('[KELVO Desktop] Could not ask for audio permissions:', errorText(error));
    });
    if (runtime.isDev) page.openDevTools();
  }

  return { current: () => current, open, isUp };
}

const isWebAddress = (url: string): boolean =>
  URL.canParse(url) && /^https?:$/.test(new URL(url).protocol);

/** The page's events report any failure. */
export function load(window: ShellWindow, url: string): void {
  window.loadURL(url).catch(() => undefined);
}
