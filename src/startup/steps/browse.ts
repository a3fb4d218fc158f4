/*
 * Prepares browsing for agent runs: the settings and their channels, a bridge to which the
 * browser's extension connects, and the object the browse tool works with. `startBrowse` returns
 * before the bridge is up. Its closures share the variable `bridge`, which is filled once
 * `acceptExtension` is done, so a run can wait for `ready` and then has to ask `bridge()` what is
 * there.
 */
import { join } from 'node:path';

import { pruneBrowseAudit } from '../../agent/browse/browseAudit.ts';
import { createDefaultBrowseSettings } from '../../agent/browse/browseSettings.ts';
import type { BrowseToolDeps } from '../../agent/browse/browseTool.ts';
import { browseWindowBounds } from '../../agent/browse/browseWindow.ts';
import { registerBrowseSettingsIpc } from '../../agent/browse/channels.ts';
import type { ExtensionBridge } from '../../agent/browse/extension/extensionBridge.ts';
import { openInChrome } from '../../agent/browse/host/engineersBrowser.ts';
import { startBrowseExtensionService } from '../../agent/browse/host/extensionService.ts';
import { nativeHostCommand } from '../../agent/browse/host/installNativeHost.ts';
import { resolveRunKey } from '../../core/providers/runKeys.ts';
import type { SecureKeyStore } from '../../data/secureStore/keyStore.ts';
import { errorText } from '../../shared/errors.ts';
import type { AppParts } from '../appParts.ts';

/** The browser tries to connect every two seconds. */
const CONNECTS_WITHIN_MS = 4_000;

/**
 * Lets the browser's extension connect, without waiting for it. Returns what answers need to browse.
 */
export async function startBrowse(
  app: AppParts,
  keyStore: SecureKeyStore | undefined,
): Promise<BrowseToolDeps> {
  const { shell, router, runtime, userDataFolder, telemetry, mainWindow, late } = app;
  const settings = await createDefaultBrowseSettings(userDataFolder);
  // Stays undefined in test mode and after a failed start. It must be read through the closures,
  // since a copy taken now would remain undefined.
  let bridge: ExtensionBridge | undefined;
  registerBrowseSettingsIpc(router, {
    settings,
    extensionConnected: () => bridge?.connected() ?? false,
    openInChrome,
  });
  // Undefined in test mode, where no service is started. Otherwise it resolves even if the start
  // fails, because both handlers below deal with the error, so it doesn't prove that there is a
  // bridge.
  let ready: Promise<unknown> | undefined;
  if (!runtime.isTestMode) {
    ready = acceptExtension(app).then(
      async (opened) => {
        // Set before the wait, so that the bridge can be used while the extension is still on its
        // way.
        bridge = opened;
        // With a try every two seconds, four seconds leave room for about two. If none succeeds,
        // that is no failure: the bridge keeps listening.
        await opened.waitForExtension(CONNECTS_WITHIN_MS).catch(() => undefined);
      },
      (error: unknown) =>
        console.warn('[KELVO Desktop] Browse extension bridge failed to start:', errorText(error)),
    );
  }
  const auditDir = join(userDataFolder, 'browse-runs');
  // If the engineer stops browsing, nothing else would delete the last screenshots.
  void mainWindow.isUp.then(() => pruneBrowseAudit(auditDir, Date.now()));
  return {
    bridge: () => bridge,
    ready,
    googleApiKey: () => resolveRunKey('google', keyStore),
    settings: settings.get,
    allowAlways: settings.allowHostAlways,
    bundleModels: () => late.activeConfigStore?.get().models,
    auditDir,
    // Measured at each call, because the primary display can change while the app runs.
    windowBounds: () => browseWindowBounds(shell.screen.getPrimaryDisplay().workArea),
    telemetry,
  };
}

/**
 * Starts the service and enters its stop function before handing over the bridge. A host that
 * isn't installed is only logged, and the bridge is returned all the same.
 */
async function acceptExtension({
  shell,
  userDataFolder,
  stops,
}: AppParts): Promise<ExtensionBridge> {
  const { app } = shell;
  const { bridge, hostInstalled, stop } = await startBrowseExtensionService({
    hostCommand: nativeHostCommand({
      packaged: app.isPackaged,
      execPath: process.execPath,
      appPath: app.getAppPath(),
    }),
    userDataDir: userDataFolder,
  });
  stops.set('browserExtension', () => void stop());
  const host = hostInstalled ? 'registered' : 'not registered: no Chrome profile';
  console.log(`[KELVO Desktop] Browse extension bridge listening (host ${host})`);
  return bridge;
}
