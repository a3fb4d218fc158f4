import { join } from 'node:path';

import {
  installNativeHost,
  KELVO_EXTENSION_IDS,
} from '../../src/agent/browse/host/installNativeHost.ts';
import { type StandinBrowser, startBrowser } from './browser.ts';
import { buildExtension } from './buildExtension.ts';

/** Opens a browser with the extension, which starts the program's messaging host with this command. */
export async function openExtensionBrowser(options: {
  /** For the extension and the host's launcher. It stays after the browser has closed. */
  readonly folder: string;
  readonly socketPath: string;
  readonly hostCommand: readonly string[];
  readonly isHeadless: boolean;
  readonly switches?: readonly string[];
  /** The page that it opens first. */
  readonly url?: string;
}): Promise<StandinBrowser> {
  const { folder, socketPath, hostCommand, isHeadless, switches = [], url } = options;
  const extension = join(folder, 'extension');
  await buildExtension(extension);
  const browser = await startBrowser({
    isHeadless,
    switches: ['--enable-unsafe-extension-debugging', ...switches],
    ...(url !== undefined && { url }),
    async prepare(chromeUserDataDir) {
      await installNativeHost({
        launcherDir: join(folder, 'bin'),
        command: hostCommand,
        socketPath,
        chromeUserDataDir,
      });
    },
  });
  const { id } = await browser.protocol.send('Extensions.loadUnpacked', { path: extension });
  if (id !== KELVO_EXTENSION_IDS[0]) {
    await browser.close();
    throw new Error(`The extension's id is ${id}, not the pinned one`);
  }
  return browser;
}
