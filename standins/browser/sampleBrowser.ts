import { join } from 'node:path';

import { resolveSocketPath } from '../../src/agent/browse/extension/socketPath.ts';
import type { StandinBrowser } from './browser.ts';
import { startDashboard } from './dashboard.ts';
import { openExtensionBrowser } from './extensionBrowser.ts';

/** Takes the place of the engineer's own browser, signed in to a business tool. */
interface SampleBrowser {
  /** Does nothing while it is open. */
  open(): Promise<void>;
  close(): Promise<void>;
}

/** Opened on demand, because few people try it. The command starts the program's messaging host. */
export function createSampleBrowser(options: {
  readonly userDataDir: string;
  readonly hostCommand: readonly string[];
  readonly isHeadless: boolean;
}): SampleBrowser {
  const { userDataDir, hostCommand, isHeadless } = options;
  let running: Promise<StandinBrowser> | undefined;
  const start = async (): Promise<StandinBrowser> => {
    const dashboard = await startDashboard();
    const browser = await openExtensionBrowser({
      folder: join(userDataDir, 'standins', 'browser'),
      socketPath: resolveSocketPath(userDataDir),
      hostCommand,
      isHeadless,
      switches: dashboard.switches,
      url: dashboard.url,
    });
    void browser.ended.then(async () => {
      running = undefined;
      await dashboard.close();
    });
    return browser;
  };
  return {
    async open() {
      running ??= start();
      await running.catch((error: unknown) => {
        running = undefined;
        throw error;
      });
    },
    async close() {
      const browser = await running?.catch(() => undefined);
      await browser?.close();
    },
  };
}
