import { mkdirSync, mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import type { ShellSession } from '../types.ts';
import { type Browser, type BrowserOptions, launchBrowser } from './browser.ts';
import { refusePasswords } from './browserPreferences.ts';
import { createPermissions } from './permissions.ts';

export interface BrowserSessionOptions extends Omit<BrowserOptions, 'profile'> {
  /** Where the session is kept; absent for one that leaves nothing behind. */
  readonly folder: string | undefined;
}

/** Windows that share cookies, storage and permissions: one browser over a profile of its own. */
export class BrowserSession implements ShellSession {
  readonly permissions = createPermissions();
  readonly setPermissionRequestHandler = this.permissions.setPermissionRequestHandler;
  readonly setPermissionCheckHandler = this.permissions.setPermissionCheckHandler;
  readonly #options: BrowserSessionOptions;
  #browser: Promise<Browser> | undefined;
  /** Two browsers never share a profile: each waits for the one before it to end. */
  #ended: Promise<unknown> = Promise.resolve();

  constructor(options: BrowserSessionOptions) {
    this.#options = options;
  }

  /** The session's browser, started when it isn't running. */
  start(addedSwitches: readonly string[] = []): Promise<Browser> {
    this.#browser ??= this.#ended.then(() => {
      const browser = this.#launch(addedSwitches);
      this.#ended = browser.ended.then(() => (this.#browser = undefined));
      return browser;
    });
    return this.#browser;
  }

  async stop(): Promise<void> {
    const browser = await this.#browser;
    browser?.close();
    await this.#ended;
  }

  /** Closes what is open in the session and deletes everything that it has stored. */
  async clearStorageData(): Promise<void> {
    await this.stop();
    if (this.#options.folder) await rm(this.#options.folder, { recursive: true, force: true });
  }

  clearCache(): Promise<void> {
    return this.clearStorageData();
  }

  #launch(addedSwitches: readonly string[]): Browser {
    const { folder, switches, ...options } = this.#options;
    const profile = folder ?? mkdtempSync(join(tmpdir(), 'kelvo-window-'));
    mkdirSync(profile, { recursive: true, mode: 0o700 });
    refusePasswords(profile);
    const browser = launchBrowser({
      ...options,
      profile,
      // Without the last one, addresses would be written to the profile's history.
      switches: [...switches, ...addedSwitches, ...(folder ? [] : ['--incognito'])],
    });
    if (!folder) void browser.ended.then(() => rm(profile, { recursive: true, force: true }));
    return browser;
  }
}
