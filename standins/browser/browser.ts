import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';

import type { SendCommand } from '../../src/agent/browse/driver/cdpDriver.ts';
import { environmentWithoutSecrets } from '../../src/shared/childEnvironment.ts';
import { isRoot, QUICK_START } from '../../src/shell/chromium/browser.ts';
import { findChromium } from '../../src/shell/chromium/findChromium.ts';
import { connectProtocol, type Protocol } from '../../src/shell/chromium/protocol.ts';

/** A browser like the engineer's own, with a profile that is deleted when it closes. */
export interface StandinBrowser {
  readonly protocol: Protocol;
  /** Resolves when it has ended, even if that was because its last window was closed. */
  readonly ended: Promise<unknown>;
  /** Opens a page of that size, and returns a function that sends it commands. */
  openPage(size: { readonly width: number; readonly height: number }): Promise<SendCommand>;
  close(): Promise<void>;
}

interface StandinBrowserOptions {
  readonly isHeadless?: boolean;
  /** Called with the profile's folder before the browser starts. */
  readonly prepare?: (profile: string) => Promise<void>;
  readonly switches?: readonly string[];
  /** The page that it opens first. Defaults to a blank one. */
  readonly url?: string;
}

export async function startBrowser({
  isHeadless = true,
  prepare,
  switches = [],
  url = 'about:blank',
}: StandinBrowserOptions = {}): Promise<StandinBrowser> {
  const profile = await mkdtemp(join(tmpdir(), 'kelvo-browser-'));
  await prepare?.(profile);
  const child = spawn(
    findChromium(process.env),
    [
      `--user-data-dir=${profile}`,
      '--remote-debugging-pipe',
      '--no-first-run',
      '--no-default-browser-check',
      '--password-store=basic',
      ...(isHeadless ? ['--headless=new', ...QUICK_START] : []),
      ...(isRoot ? ['--no-sandbox'] : []),
      ...switches,
      url,
    ],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'], env: environmentWithoutSecrets() },
  );
  const ended = once(child, 'exit');
  const protocol = connectProtocol(
    child.stdio[3] as Writable,
    child.stdio[4] as Readable,
    () => undefined,
  );
  await protocol.send('Browser.getVersion');
  // Its helper processes may still be writing.
  const cleanedUp = ended.then(() => rm(profile, { recursive: true, force: true, maxRetries: 5 }));
  return {
    protocol,
    ended: cleanedUp,
    async openPage({ width, height }) {
      const { targetId } = await protocol.send('Target.createTarget', { url: 'about:blank' });
      const { sessionId } = await protocol.send('Target.attachToTarget', {
        targetId,
        flatten: true,
      });
      const { send } = protocol.session(sessionId, () => undefined);
      await send('Emulation.setDeviceMetricsOverride', {
        width,
        height,
        deviceScaleFactor: 1,
        mobile: false,
      });
      return send;
    },
    async close() {
      protocol.post('Browser.close');
      const patience = setTimeout(() => child.kill('SIGKILL'), 5_000);
      await cleanedUp;
      clearTimeout(patience);
    },
  };
}
