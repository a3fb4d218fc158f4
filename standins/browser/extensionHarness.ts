/*
 * Sets up a working chain from the bridge to a browser in one temporary folder, and hands back the
 * two ends with a way to close them. The bridge listens and the program is built before the
 * browser starts, because the messaging host needs both. The harness is returned only once the
 * extension has reported to the bridge.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { buildProgram } from '../../scripts/bundles/program.ts';
import {
  type ExtensionBridge,
  startExtensionBridge,
} from '../../src/agent/browse/extension/extensionBridge.ts';
import { nativeHostCommand } from '../../src/agent/browse/host/installNativeHost.ts';
import type { StandinBrowser } from './browser.ts';
import { openExtensionBrowser } from './extensionBrowser.ts';

/** The whole path from the program to a page: bridge, messaging host, extension and browser. */
export interface ExtensionHarness {
  readonly bridge: ExtensionBridge;
  readonly browser: StandinBrowser;
  close(): Promise<void>;
}

const CONNECT_MS = 120_000;

export async function launchExtensionHarness({
  isHeadless = true,
  switches = [],
}: {
  readonly isHeadless?: boolean;
  readonly switches?: readonly string[];
} = {}): Promise<ExtensionHarness> {
  const work = await mkdtemp(join(tmpdir(), 'kelvo-ext-'));
  const program = join(work, 'program');
  const socketPath = join(work, 'b', 'bridge.sock');
  const [bridge] = await Promise.all([startExtensionBridge(socketPath), buildProgram(program)]);
  const browser = await openExtensionBrowser({
    folder: work,
    socketPath,
    hostCommand: nativeHostCommand({
      packaged: false,
      execPath: process.execPath,
      appPath: join(program, 'main.js'),
    }),
    isHeadless,
    switches,
  });
  const close = async (): Promise<void> => {
    // Both must have ended before the folder goes, since the socket and the program lie in it.
    await Promise.all([browser.close(), bridge.close()]);
    await rm(work, { recursive: true, force: true, maxRetries: 5 });
  };
  // The caller has no harness to close yet if the wait fails, so everything is cleaned up here
  // before the error is passed on.
  await bridge.waitForExtension(CONNECT_MS).catch(async (error: unknown) => {
    await close();
    throw error;
  });
  return { bridge, browser, close };
}
