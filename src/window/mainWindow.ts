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
  /** Creates the window and begins to load the web app, or the offline page in its place. */
  open(): void;
  /** Settles when its first page is there or has failed: what nobody waits for begins then. */
  readonly isUp: Promise<void>;
}

const ABORTED = -3;
/** A page that crashes again so soon would do so for ever. */
const CRASHES_AGAIN_MS = 10_000;

export function createMainWindow(options: MainWindowOptions): MainWindow {
  const { shell, runtime, codingPageUrl } = options;
  const entryUrl = `${runtime.webAppUrl}${APP_ENTRY_PATH}`;
  let current: ShellWindow | undefined;
  let settleUp = (): void => undefined;
  const isUp = new Promise<void>((resolve) => (settleUp = resolve));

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
      codingPageUrl,
      openExternal: (url) => shell.openExternal(url),
    });
    const isOnApp = () => isTrustedAppUrl(page.getURL(), runtime.appOrigin);
    const showOfflinePage = () => load(window, offlinePageUrl(runtime.webAppUrl, entryUrl));
    const loadApp = () => {
      if (isWebAddress(entryUrl)) {
        load(window, entryUrl);
        return;
      }
      // The browser would show nothing for it, and tell nobody.
      console.error(
        'Failed to load web app:',
        `'${runtime.webAppUrl}' is no http or https address`,
      );
      showOfflinePage();
    };
    let hasBeenUp = false;
    // Not at the end of the load: a picture that never arrives would put that off for ever.
    page.on('dom-ready', () => {
      settleUp();
      if (!hasBeenUp && isOnApp()) {
        hasBeenUp = true;
        onFirstUp(page);
      }
    });
    page.on('did-finish-load', () => {
      // The offline page is lent nothing, and that is no disagreement.
      if (isOnApp()) void probeCorpusBridge(page, { expected: bakeoffRecordEnabled() });
    });
    // Told for the load that fails, not for one that gives way to another: a page that goes on to its
    // sign-in, or that is reloaded before it has come.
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
      // Nobody could do anything in the window that is left.
      if (isAgain) showOfflinePage();
      else loadApp();
    });
    let showsApp = false;
    page.on('did-navigate', () => (showsApp = isOnApp()));
    page.on('will-redirect', ({ url, isMainFrame = true }) => {
      // The guard has sent a sign-in outside: without a page here, there would be no way back.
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
      // The offline page's Retry: as a load of the program's own it may fail once more.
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

/** What fails is told by the page's events. */
export function load(window: ShellWindow, url: string): void {
  window.loadURL(url).catch(() => undefined);
}
