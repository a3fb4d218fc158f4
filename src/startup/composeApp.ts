import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

import { CODING_PAGE_PATH } from '../bridge/names.ts';
import type { MessageRouter } from '../bridge/router.ts';
import { createAppTelemetry } from '../core/telemetry/eventLog.ts';
import { trackNamedUsers, registerAuthTokenChannel } from '../data/account/channels.ts';
import { createSignedInAccount } from '../data/account/signedInAccount.ts';
import { frameStore } from '../data/recording/savedFrames.ts';
import { registerCaptureChannels } from '../data/screen/channels.ts';
import { detectFrameCache } from '../data/screen/detectFrameCache.ts';
import { SAMPLE_SCREEN } from '../data/screen/sampleScreen.ts';
import { createScreenCapture } from '../data/screen/screenCapture.ts';
import { createScreenReader } from '../data/screen/screenReader.ts';
import { applyConnectAttemptTimeout } from '../shared/networkTimeouts.ts';
import { createSettingsFile } from '../shared/settingsFile.ts';
import type { DesktopShell } from '../shell/types.ts';
import {
  type BuildFlavour,
  resolveAppRuntime,
  resolveRemoteSecureOrigin,
} from '../trust/appRuntime.ts';
import { guardMessageRouter } from '../trust/senderGuard.ts';
import { registerWindowControls } from '../window/channels.ts';
import { createCloseQuestion, createQuitQuestion } from '../window/closeQuestion.ts';
import { showFirstRunDisclosure } from '../window/firstRunDisclosure.ts';
import { createMainWindow, type MainWindow } from '../window/mainWindow.ts';
import { openOrOfferAddress } from '../window/outsideLinks.ts';
import type { LateParts } from './appParts.ts';
import { runReadySequence } from './readySequence.ts';
import { createStops } from './stopOrder.ts';

export interface ComposeOptions {
  readonly shell: DesktopShell;
  readonly flavour: BuildFlavour;
  readonly programFolder: string;
}

/**
 * Creates what must exist before the shell is ready, in this order. Nothing opens a connection before
 * the first step, and nothing registers on the router before its guard.
 */
export function composeApp(options: ComposeOptions): MainWindow {
  const { flavour, programFolder } = options;
  const shell: DesktopShell = {
    ...options.shell,
    openExternal: openOrOfferAddress(options.shell, () => mainWindow.current()),
  };
  applyConnectAttemptTimeout();
  const runtime = resolveAppRuntime(process.env, flavour);
  const codingPageUrl = pathToFileURL(join(programFolder, CODING_PAGE_PATH)).href;
  const pageScriptPath = join(programFolder, 'pageScript.js');
  const { isTestMode, webAppUrl } = runtime;
  const account = createSignedInAccount({
    webAppUrl,
    initialToken: process.env['KELVO_DESKTOP_TOKEN'],
    ownerFile: createSettingsFile(join(shell.app.getPath('userData'), 'last-account.json')),
  });
  const guarded: MessageRouter = guardMessageRouter(shell.ipcMain, () => ({
    appOrigin: runtime.appOrigin,
    localPages: [{ url: codingPageUrl, channelPrefix: 'coding-agent-page:' }],
  }));
  const router = trackNamedUsers(guarded, account);
  const secureOrigin = resolveRemoteSecureOrigin(runtime.webUrlOverride);
  if (secureOrigin && !isTestMode) {
    const { commandLine } = shell.app;
    commandLine.appendSwitch('unsafely-treat-insecure-origin-as-secure', secureOrigin);
    commandLine.appendSwitch('disable-features', 'IsolateOrigins,site-per-process');
  }
  if (!isTestMode) shell.initAudioLoopback();

  const late: LateParts = {};
  const openExternal = (url: string) => shell.openExternal(url);
  const reader = isTestMode ? SAMPLE_SCREEN : createScreenReader(shell.screen);
  let letSleep = (): void => undefined;
  const capture = createScreenCapture({
    reader,
    frameStore,
    detectFrameCache,
    isAllowed: () => late.screenCaptureSettings?.get() ?? false,
    listeners: {
      pinConfig: () => late.activeConfigStore?.pin(),
      unpinConfig: () => late.activeConfigStore?.unpin(),
      onUserCaptures: (userId) => late.onUserCaptures?.(userId),
      onCaptureStarted() {
        askBeforeClosing(true);
        letSleep = shell.keepAwake();
      },
      onCaptureEnded() {
        askBeforeClosing(false);
        letSleep();
        late.offerUpdate?.();
      },
    },
  });
  registerCaptureChannels(router, {
    capture,
    reader,
    mediaAccess: shell.mediaAccess,
    openExternal,
    isTestMode,
  });
  registerAuthTokenChannel(router, account);
  const mainWindow = createMainWindow({
    shell,
    runtime,
    pageScriptPath,
    onPageGone: () => capture.onPageGone(),
    presentDisclosure(window) {
      if (!late.disclosure) return;
      void showFirstRunDisclosure(
        late.disclosure,
        (options) => shell.dialog.showMessageBox(window, options),
        openExternal,
        // While the user's browser starts, its address is visible to all users of this machine. A
        // development web app may have a secret path.
        `${runtime.appOrigin}/terms`,
      );
    },
  });
  registerWindowControls(router, mainWindow.current);
  const askBeforeClosing = createCloseQuestion(shell, mainWindow.current);
  const quitUnlessWorking = createQuitQuestion(
    shell,
    mainWindow,
    () => late.codingAgent?.isActive() ?? false,
  );

  const stops = createStops();
  let isComposed = false;
  shell.app.on('before-quit', (event) => {
    if (!event?.defaultPrevented) stops.run();
  });
  shell.app.on('will-quit', (event) => {
    const ending = stops.ending();
    if (!ending) return;
    event.preventDefault();
    void ending.then(() => shell.app.quit());
  });
  shell.app.on('window-all-closed', quitUnlessWorking);
  // Until the ready sequence has opened the window itself, not all of its channels exist. While the
  // program is ending, a new window would soon close again.
  shell.app.on('activate', () => {
    if (isComposed && !stops.ending() && !mainWindow.current()) mainWindow.open();
  });
  void shell.app
    .whenReady()
    .then(() =>
      runReadySequence({
        shell,
        flavour,
        runtime,
        userDataFolder: shell.app.getPath('userData'),
        pageScriptPath,
        codingPageUrl,
        router,
        account,
        telemetry: createAppTelemetry(shell.app),
        capture,
        mainWindow,
        stops,
        late,
      }),
    )
    .then(
      () => {
        isComposed = true;
      },
      (error: unknown) => {
        console.error('[KELVO Desktop] Kelvo could not start:', error);
        process.exitCode = 1;
        shell.app.quit();
      },
    );
  return mainWindow;
}
