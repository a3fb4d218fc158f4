import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import type { BrowserWindowConstructorOptions } from 'electron';

import type { Env } from '../../shared/env.ts';
import { bridgeEnv } from '../bridgeHost.ts';
import { isHeadless } from '../isHeadless.ts';
import type { DesktopShell } from '../types.ts';
import { App } from './app.ts';
import type { BrowserPage } from './browser.ts';
import { BrowserSession } from './browserSession.ts';
import { findChromium } from './findChromium.ts';
import { createNoUpdater } from './noUpdater.ts';
import { openLink } from './openLink.ts';
import { Page } from './page.ts';
import { pageScripts } from './pageScripts.ts';
import { Router } from './router.ts';
import { createSecretStorage } from './secretStorage.ts';
import { watchResume } from './watchResume.ts';
import { Window } from './window.ts';

export interface ChromiumShellOptions {
  readonly env?: Env;
  /** Further switches for the browser. */
  readonly switches?: readonly string[];
  /** Ends the program after it has quit. */
  readonly exit?: () => void;
}

/** Runs the program in plain Node, over windows of the machine's own Chromium. */
export function createChromiumShell(options: ChromiumShellOptions = {}): DesktopShell {
  const { env = process.env, switches = [], exit = () => process.exit() } = options;
  const program = findChromium(env);
  const isHidden = isHeadless(env);
  if (isHidden) console.log('[shell] No display: the window runs without being shown.');

  const router = new Router();
  const windows = new Map<string, Window>();
  const sessions = new Map<string, BrowserSession>();
  /** Pages whose captures of a screen or tab carry its sound. */
  const pagesWithSystemAudio = new WeakSet<object>();
  let browserSwitches = switches;

  const app = new App({
    env,
    exit,
    onReady(added) {
      if (added.length === 0) return;
      browserSwitches = [...switches, ...added];
    },
    async closeWindows() {
      await Promise.all([...sessions.values()].map((session) => session.stop()));
    },
  });

  function sessionOf(partition: string): BrowserSession {
    let session = sessions.get(partition);
    if (!session) {
      const isKept = partition === '' || partition.startsWith('persist:');
      const name = partition === '' ? 'browser' : join('partitions', encodeURIComponent(partition));
      session = new BrowserSession(
        { program, isHeadless: isHidden, switches: browserSwitches, onPopup },
        isKept ? join(app.getPath('userData'), name) : undefined,
      );
      sessions.set(partition, session);
    }
    return session;
  }

  function createWindow(windowOptions: BrowserWindowConstructorOptions): Window {
    const { partition = '' } = windowOptions.webPreferences ?? {};
    const window = makeWindow(windowOptions);
    sessionOf(partition).openWindow((page) => adopt(window, page));
    return window;
  }

  function makeWindow(windowOptions: BrowserWindowConstructorOptions): Window {
    const {
      preload,
      additionalArguments = [],
      partition = '',
    } = windowOptions.webPreferences ?? {};
    const facts = {
      argv: [process.execPath, ...additionalArguments],
      env: bridgeEnv(env),
      execPath: process.execPath,
      platform: process.platform,
      isPackaged: false,
    };
    const scripts = preload
      ? pageScripts(randomUUID(), facts, readFileSync(preload, 'utf8'))
      : undefined;
    const page = new Page({
      router,
      permissions: sessionOf(partition).permissions,
      scripts,
      wantsSystemAudio: (asking) => pagesWithSystemAudio.has(asking),
    });
    return new Window(page, windowOptions);
  }

  function adopt(window: Window, page: BrowserPage): void {
    const { targetId } = page.target;
    windows.set(targetId, window);
    window.on('closed', () => {
      windows.delete(targetId);
      if (windows.size === 0) app.onLastWindowClosed();
    });
    window.attach(page);
  }

  function onPopup(page: BrowserPage): void {
    const opener = windows.get(page.target.openerId ?? '');
    if (!opener?.webContents.mayOpenWindow()) {
      refuseWindow(page);
      return;
    }
    const child = makeWindow({ webPreferences: opener.options.webPreferences ?? {} });
    opener.webContents.emit('did-create-window', child);
    adopt(child, page);
  }

  sessionOf('').start();
  return {
    app,
    ipcMain: router,
    defaultSession: () => sessionOf(''),
    sessionOf,
    createWindow,
    dialog: {
      showMessageBox: async (_window, { cancelId, defaultId }) => ({
        response: cancelId ?? defaultId ?? 0,
      }),
      showErrorBox: (title, content) => console.error(`${title}: ${content}`),
      showOpenDialog: async () => ({ canceled: true, filePaths: [] }),
    },
    openExternal: openLink,
    secretStorage: createSecretStorage(() => join(app.getPath('userData'), 'secret.key')),
    screen: {
      getSources: async () => [],
      getAllDisplays: () => [],
      getPrimaryDisplay: () => ({
        size: { width: 1920, height: 1080 },
        scaleFactor: 1,
        workArea: { x: 0, y: 0, width: 1920, height: 1080 },
      }),
    },
    // The browser asks the user itself when a page wants to hear or see something.
    mediaAccess: { getStatus: () => 'granted', askForMicrophone: async () => true },
    onResume: (listener) => watchResume(listener),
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

/** Closing a window that hasn't begun would freeze its opener, so it begins and loads nothing. */
function refuseWindow({ protocol, sessionId, target }: BrowserPage): void {
  const session = protocol.session(sessionId, () => undefined);
  session.post('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });
  session
    .send('Runtime.runIfWaitingForDebugger', {})
    .finally(() => protocol.post('Target.closeTarget', { targetId: target.targetId }))
    .catch(() => undefined);
}
