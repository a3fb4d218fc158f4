import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { buildProgram } from '../../scripts/build.ts';
import {
  type ExtensionBridge,
  startExtensionBridge,
} from '../../src/agent/browse/extension/extensionBridge.ts';
import {
  installNativeHost,
  KELVO_EXTENSION_IDS,
  nativeHostCommand,
} from '../../src/agent/browse/host/installNativeHost.ts';
import { type StandinBrowser, startBrowser } from './browser.ts';
import { buildExtension } from './buildExtension.ts';

/** The whole way from the program to a page: bridge, messaging host, extension and browser. */
export interface ExtensionHarness {
  readonly bridge: ExtensionBridge;
  readonly browser: StandinBrowser;
  close(): Promise<void>;
}

const CONNECT_MS = 20_000;

export async function launchExtensionHarness({
  isHeadless = true,
  switches = [],
}: {
  readonly isHeadless?: boolean;
  readonly switches?: readonly string[];
} = {}): Promise<ExtensionHarness> {
  const work = await mkdtemp(join(tmpdir(), 'kelvo-ext-'));
  const [extension, program, socketPath] = ['extension', 'program', 'b/bridge.sock'].map((name) =>
    join(work, name),
  ) as [string, string, string];
  await Promise.all([buildExtension(extension), buildProgram(program)]);
  const bridge = await startExtensionBridge(socketPath);
  const browser = await startBrowser({
    isHeadless,
    switches: ['--enable-unsafe-extension-debugging', ...switches],
    prepare: async (chromeUserDataDir) => {
      const host = {
        packaged: false,
        execPath: process.execPath,
        appPath: join(program, 'main.js'),
      };
      await installNativeHost({
        launcherDir: join(work, 'bin'),
        command: nativeHostCommand(host),
        socketPath,
        chromeUserDataDir,
      });
    },
  });
  const close = async (): Promise<void> => {
    await Promise.all([browser.close(), bridge.close()]);
    await rm(work, { recursive: true, force: true, maxRetries: 5 });
  };
  try {
    const { id } = await browser.protocol.send('Extensions.loadUnpacked', { path: extension });
    if (id !== KELVO_EXTENSION_IDS[0]) throw new Error(`extension id ${id} isn't the pinned one`);
    await bridge.waitForExtension(CONNECT_MS);
  } catch (error) {
    await close();
    throw error;
  }
  return { bridge, browser, close };
}
