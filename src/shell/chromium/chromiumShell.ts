import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';

import type { BrowserWindowConstructorOptions } from 'electron';

import type { Env } from '../../shared/env.ts';
import { errorText } from '../../shared/errors.ts';
import { bridgeEnv } from '../bridgeHost.ts';
import { isHeadless } from '../isHeadless.ts';
import type { DesktopShell } from '../types.ts';
import { App } from './app.ts';
import { type BrowserPage, isRoot, launchBrowser } from './browser.ts';
import { BrowserSession } from './browserSession.ts';
import { createDialogs } from './dialogs.ts';
import { findChromium } from './findChromium.ts';
import { keepAwake } from './keepAwake.ts';
import { createNoUpdater } from './noUpdater.ts';
import { openFolder, openLink } from './openLink.ts';
import { Page } from './page.ts';
import { pageScripts } from './pageScripts.ts';
import type { PausedRequest, Protocol } from './protocol.ts';
import { Router } from './router.ts';
import { createScreen } from './screen.ts';
import { createSecretStorage } from './secretStorage.ts';
import { profileFolder } from './snap.ts';
import { watchResume } from './watchResume.ts';
import { Window } from './window.ts';

export interface ChromiumShellOptions {
  readonly env?: Env;
  /** Additional switches for the browser. */
  readonly switches?: readonly string[];
  /** Ends the process after the program has quit. */
  readonly exit?: () => void;
  /** Tests replace it, to share a browser. */
  readonly launch?: typeof launchBrowser;
}

/** Runs the program in plain Node, with windows of the machine's own Chromium. */
export function createChromiumShell(options: ChromiumShellOptions = {}): DesktopShell {
  const {
    env = process.env,
    switches = [],
    exit = () => process.exit(),
    launch = launchBrowser,
  } = options;
  const program = findChromium(env);
  const isHidden = isHeadless(env);
  if (isHidden) console.log('[shell] There is no display, so the window stays hidden.');
  if (isRoot) console.warn('[shell] Kelvo runs as root, so Chromium has no sandbox.');

  const router = new Router();
  const windows = new Set<Window>();
  const sessions = new Map<string, BrowserSession>();
  /** Pages whose captures of a screen or tab include its audio. */
  const pagesWithSystemAudio = new WeakSet<object>();
  const screen = createScreen(() =>
    Array.from(windows)
      .filter(({ isProtected }) => !isProtected)
      .map(({ webContents }) => webContents),
  );

  const app = new App({
    env,
    exit,
    async onReady(added) {
      if (added.length === 0) return;
      // Rarely happens, and is only known now. The browser is restarted with them.
      await sessionOf('').stop();
      startEarly(added);
    },
    async closeWindows() {
      await Promise.all(Array.from(sessions.values(), (session) => session.stop()));
    },
  });

  function sessionOf(partition: string): BrowserSession {
    let session = sessions.get(partition);
    if (!session) {
      const isMain = partition === '';
      const name = isMain ? 'browser' : join('partitions', encodeURIComponent(partition));
      session = new BrowserSession({
        program,
        profile: profileFolder(program, join(app.getPath('userData'), name)),
        isHeadless: isHidden,
        isKept: isMain || partition.startsWith('persist:'),
        switches,
        launch,
        onUnrequestedPage: (page) => adoptPopup(partition, page),
        onRequest: judgeRequest,
      });
      sessions.set(partition, session);
    }
    return session;
  }

  function createWindow(windowOptions: BrowserWindowConstructorOptions): Window {
    const window = makeWindow(windowOptions);
    track(window);
    open(window);
    void window.webContents.ready
      .then(screen.readDisplays)
      .then(() => fitScreen(window))
      .catch(() => undefined);
    return window;
  }

  /** A window that is larger than the screen would open with its lower edge out of reach. */
  function fitScreen(window: Window): void {
    const { workArea } = screen.getPrimaryDisplay();
    const { width, height } = window.getBounds();
    // Without a display, the browser makes up a small one.
    if (isHidden || (width < workArea.width && height < workArea.height)) return;
    window.maximize();
  }

  function makeWindow(windowOptions: BrowserWindowConstructorOptions): Window {
    const {
      preload,
      additionalArguments = [],
      partition = '',
      javascript = true,
    } = windowOptions.webPreferences ?? {};
    const facts = {
      argv: [process.execPath, ...additionalArguments],
      env: bridgeEnv(env),
      execPath: process.execPath,
      platform: process.platform,
      isPackaged: false,
    };
    const scripts = preload ? pageScripts(facts, readFileSync(preload, 'utf8')) : undefined;
    const page = new Page({
      router,
      permissions: sessionOf(partition).permissions,
      scripts,
      runsScripts: javascript,
      wantsSystemAudio: (asking) => pagesWithSystemAudio.has(asking),
      isHeadless: isHidden,
    });
    return new Window(page, windowOptions);
  }

  /** If this fails, the first window tries again. */
  function startEarly(added?: readonly string[]): void {
    sessionOf('')
      .start(added)
      .catch(() => undefined);
  }

  /** Has the browser of the window's session open it. */
  function open(window: Window): void {
    const partition = partitionOf(window);
    sessionOf(partition)
      .start()
      .then((browser) => {
        browser.openWindow((page) => window.attach(page), window.options.title);
        return browser.ended;
      })
      .then(
        () => window.markClosed(),
        (error: unknown) => {
          const reason = new Error(errorText(error));
          console.error(`[shell] Chromium can't be started: ${reason.message}`);
          if (partition === '') process.exitCode = 1;
          window.markClosed(reason);
        },
      );
  }

  /** The program stays alive as long as one of these is open. */
  function track(window: Window): void {
    windows.add(window);
    window.on('closed', () => {
      windows.delete(window);
      const partition = partitionOf(window);
      if (partition && !Array.from(windows, partitionOf).includes(partition)) {
        void sessionOf(partition).stop();
      }
      if (windows.size === 0) app.onLastWindowClosed();
    });
  }

  /** Takes over a window that a page or the user has opened, once its first address has been judged. */
  function adoptPopup(partition: string, page: BrowserPage): void {
    const { openerId, url } = page.target;
    const ofSession = Array.from(windows).filter((window) => partitionOf(window) === partition);
    // If the user opened a link in a new tab, the browser doesn't say which page it was on.
    const opener = openerId
      ? ofSession.find(({ targetId }) => targetId === openerId)
      : ofSession[0];
    // A window with its own address was opened by neither.
    if (!opener || url !== '') {
      page.protocol.post('Target.closeTarget', { targetId: page.target.targetId });
      return;
    }
    const child = makeWindow({ webPreferences: opener.options.webPreferences ?? {} });
    child.webContents.judgeStart((start) => {
      const isAllowed = opener.webContents.mayOpenWindow(start);
      if (isAllowed) opener.webContents.emit('did-create-window', child);
      else child.close();
      return isAllowed;
    });
    track(child);
    child.attach(page);
  }

  function judgeRequest(request: PausedRequest, browser: Protocol): void {
    const shown = Array.from(windows).find(({ targetId }) => targetId === request.frameId);
    if (shown) shown.webContents.judgeRequest(request);
    else browser.post('Fetch.continueRequest', { requestId: request.requestId });
  }

  startEarly();
  return {
    app,
    ipcMain: router,
    defaultSession: () => sessionOf(''),
    sessionOf,
    createWindow,
    holdWindow: (window, isHeld) => (window as Window).hold(isHeld),
    dialog: createDialogs(
      isHidden
        ? undefined
        : (dialogOptions) => {
            const window = makeWindow(dialogOptions);
            open(window);
            return window;
          },
    ),
    openExternal: openLink,
    openFolder,
    async copyText(text) {
      const copy = `document.hasFocus() && navigator.clipboard.writeText(${JSON.stringify(text)}).then(() => true)`;
      // After a dialog, the focus takes a moment to return.
      for (let attempt = 0; attempt < 20; attempt += 1) {
        for (const { webContents } of windows) {
          if (await webContents.executeJavaScript(copy, true)) return;
        }
        await setTimeout(100);
      }
      throw new Error('Only the focused window can copy');
    },
    keepAwake,
    secretStorage: createSecretStorage(() => join(app.getPath('userData'), 'secret.key')),
    screen,
    // The browser itself asks the user when a page wants to use the microphone or the screen.
    mediaAccess: { getStatus: () => 'granted', askForMicrophone: async () => true },
    onResume: watchResume,
    initAudioLoopback() {
      router.handle('enable-loopback-audio', ({ sender }) => {
        pagesWithSystemAudio.add(sender);
      });
      router.handle('disable-loopback-audio', ({ sender }) => {
        pagesWithSystemAudio.delete(sender);
      });
    },
    updater: async () => createNoUpdater(),
  };
}

/** Returns an empty string for the session of all windows that don't name one. */
function partitionOf(window: Window): string {
  return window.options.webPreferences?.partition ?? '';
}
