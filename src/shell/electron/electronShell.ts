import { resolve } from 'node:path';

import {
  app,
  BrowserWindow,
  clipboard,
  desktopCapturer,
  dialog,
  ipcMain,
  powerMonitor,
  powerSaveBlocker,
  safeStorage,
  screen,
  session,
  shell,
  systemPreferences,
  type Session,
  type WebPreferences,
} from 'electron';
import { initMain } from 'electron-audio-loopback';

import { envText } from '../../shared/env.ts';
import type { DesktopShell, ShellUpdater } from '../types.ts';
import { openUserDataFolder } from '../userDataFolder.ts';
import { refuseOnFailure } from './refuseOnFailure.ts';

/** Neither the page's scripts nor the bridge's run there. */
const HOLDING_WORLD = 1000;

/** Electron itself. Nothing else may import this file, because it fails outside Electron. */
export function createElectronShell(): DesktopShell {
  // Electron doesn't accept a folder that doesn't exist, and reads its own files from it once it is
  // ready.
  const folder = envText(process.env, 'KELVO_USER_DATA');
  // If the variable isn't set, Electron keeps its default folder. A relative path is resolved
  // against the working directory, because Electron wants an absolute one.
  if (folder !== undefined) {
    openUserDataFolder(folder);
    app.setPath('userData', resolve(folder));
  }
  return {
    app,
    ipcMain,
    // Looked up on each call, because Electron has no default session before it is ready.
    defaultSession: () => session.defaultSession,
    sessionOf: (partition) => session.fromPartition(partition),
    createWindow(options) {
      const window = new BrowserWindow(options);
      // This has to happen before the caller gets the window, so that the handler it sets for new
      // windows already goes through the wrapper.
      passOnSettings(window, options.webPreferences);
      return window;
    },
    holdWindow(window, isHeld) {
      if (!(window instanceof BrowserWindow) || window.isDestroyed()) return;
      // Assigning the property replaces the previous objection, so repeated calls don't pile up,
      // and null lifts it. The void below keeps the function from becoming the script's result,
      // which has to be copied back.
      const objection = isHeld ? '(event) => event.preventDefault()' : 'null';
      window.webContents
        .executeJavaScriptInIsolatedWorld(HOLDING_WORLD, [
          { code: `void (onbeforeunload = ${objection})` },
        ])
        .catch(() => undefined);
    },
    dialog: {
      // A dialog belongs to its window where there is one, and otherwise stands alone.
      showMessageBox: (window, options) =>
        window instanceof BrowserWindow
          ? dialog.showMessageBox(window, options)
          : dialog.showMessageBox(options),
      showOpenDialog: (window, options) =>
        window instanceof BrowserWindow
          ? dialog.showOpenDialog(window, options)
          : dialog.showOpenDialog(options),
      showErrorBox: (title, content) => dialog.showErrorBox(title, content),
    },
    openExternal: (url) => shell.openExternal(url),
    async openFolder(path) {
      // Electron reports a failure as text in the result instead of rejecting, so it is turned
      // into an error here.
      const failure = await shell.openPath(path);
      if (failure) throw new Error(failure);
    },
    copyText: async (text) => clipboard.writeText(text),
    keepAwake() {
      // Each call has its own blocker, and the returned function ends only that one. The screen
      // may still turn off.
      const id = powerSaveBlocker.start('prevent-app-suspension');
      return () => void powerSaveBlocker.stop(id);
    },
    secretStorage: safeStorage,
    screen: {
      getSources: (options) => desktopCapturer.getSources(options),
      getAllDisplays: () => screen.getAllDisplays(),
      getPrimaryDisplay: () => screen.getPrimaryDisplay(),
    },
    mediaAccess: {
      getStatus: (medium) => systemPreferences.getMediaAccessStatus(medium),
      askForMicrophone: () => systemPreferences.askForMediaAccess('microphone'),
    },
    onResume: (listener) => void powerMonitor.on('resume', listener),
    initAudioLoopback: () => initMain({ sessionOverride: loopbackSession as Session }),
    updater: openUpdater,
  };
}

/** The session in which the package answers pages that want to capture the screen. */
const loopbackSession: Pick<Session, 'setDisplayMediaRequestHandler'> = {
  // The one method that this object has. A null handler, which removes the current one, passes
  // through refuseOnFailure unchanged.
  setDisplayMediaRequestHandler: (handler) =>
    session.defaultSession.setDisplayMediaRequestHandler(refuseOnFailure(handler)),
};

/**
 * Gives windows that a page opens the settings of that page, including its bridge script and arguments.
 * By itself, Electron passes on only what restricts a page.
 */
function passOnSettings({ webContents }: BrowserWindow, webPreferences: WebPreferences = {}): void {
  // Keeps the original method, because the wrapper below takes its place and would otherwise call
  // itself.
  const setHandler = webContents.setWindowOpenHandler.bind(webContents);
  webContents.setWindowOpenHandler = (handler) =>
    setHandler((details) => {
      const { action } = handler(details);
      return action === 'allow'
        ? { action, overrideBrowserWindowOptions: { webPreferences } }
        : { action };
    });
  // The child gets the same treatment, so windows that it opens in turn inherit the settings too.
  webContents.on('did-create-window', (child) => passOnSettings(child, webPreferences));
}

async function openUpdater(): Promise<ShellUpdater> {
  // Loaded only when an updater is asked for. The additions below go onto the package's own
  // updater object, which keeps its other methods.
  const { autoUpdater } = (await import('electron-updater')).default;
  return Object.assign(autoUpdater, {
    onDownloaded: (listener) => void autoUpdater.on('update-downloaded', listener),
    onError: (listener) => void autoUpdater.on('error', listener),
    setLog(log) {
      autoUpdater.logger = { info: log, warn: log, error: log, debug: () => undefined };
    },
  } satisfies Partial<ShellUpdater>);
}
