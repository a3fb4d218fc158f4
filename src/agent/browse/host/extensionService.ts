import { existsSync } from 'node:fs';
import { join } from 'node:path';

import { type ExtensionBridge, startExtensionBridge } from '../extension/extensionBridge.ts';
import { resolveSocketPath } from '../extension/socketPath.ts';
import { defaultChromeUserDataDir } from './engineersBrowser.ts';
import { installNativeHost } from './installNativeHost.ts';

interface BrowseExtensionService {
  readonly bridge: ExtensionBridge;
  readonly socketPath: string;
  /**
   * Whether the host is registered with the browser. That is only possible if the browser has a
   * profile.
   */
  readonly hostInstalled: boolean;
  stop(): Promise<void>;
}

/** Lets the extension reach the program. Runs at every start, because the program may have moved. */
export async function startBrowseExtensionService({
  hostCommand,
  userDataDir,
  chromeUserDataDir = defaultChromeUserDataDir(),
}: {
  readonly hostCommand: readonly string[];
  readonly userDataDir: string;
  readonly chromeUserDataDir?: string;
}): Promise<BrowseExtensionService> {
  const socketPath = resolveSocketPath(userDataDir);
  const hostInstalled = existsSync(chromeUserDataDir);
  if (hostInstalled) {
    await installNativeHost({
      launcherDir: join(userDataDir, 'browse-bridge', 'bin'),
      command: hostCommand,
      socketPath,
      chromeUserDataDir,
    });
  }
  const bridge = await startExtensionBridge(socketPath);
  return { bridge, socketPath, hostInstalled, stop: () => bridge.close() };
}
