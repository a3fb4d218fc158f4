import { mkdirSync, mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import type { ShellSession } from '../types.ts';
import { type Browser, type BrowserOptions, type BrowserPage, launchBrowser } from './browser.ts';
import { createPermissions } from './permissions.ts';

/** Windows that share cookies, storage and permissions: one browser over a profile of its own. */
export class BrowserSession implements ShellSession {
  readonly permissions = createPermissions();
  readonly setPermissionRequestHandler = this.permissions.setPermissionRequestHandler;
  readonly setPermissionCheckHandler = this.permissions.setPermissionCheckHandler;
  readonly #options: Omit<BrowserOptions, 'profile'>;
  /** Absent for a session that leaves nothing behind. */
  readonly #folder: string | undefined;
  #browser: Browser | undefined;

  constructor(options: Omit<BrowserOptions, 'profile'>, folder: string | undefined) {
    this.#options = options;
    this.#folder = folder;
  }

  /** The session's browser, started when it isn't running. */
  start(): Browser {
    if (this.#browser) return this.#browser;
    const folder = this.#folder ?? mkdtempSync(join(tmpdir(), 'kelvo-window-'));
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const browser = launchBrowser({
      ...this.#options,
      profile: folder,
      // Without this, addresses end up in the profile's history.
      switches: [...this.#options.switches, ...(this.#folder ? [] : ['--incognito'])],
    });
    this.#browser = browser;
    void browser.ended.then(async () => {
      if (this.#browser === browser) this.#browser = undefined;
      if (!this.#folder) await rm(folder, { recursive: true, force: true });
    });
    return browser;
  }

  openWindow(adopt: (page: BrowserPage) => void): void {
    this.start().openWindow(adopt);
  }

  async stop(): Promise<void> {
    this.#browser?.close();
    await this.#browser?.ended;
  }

  /** Closes what is open in the session and deletes everything that it has stored. */
  async clearStorageData(): Promise<void> {
    await this.stop();
    if (this.#folder) await rm(this.#folder, { recursive: true, force: true });
  }

  clearCache(): Promise<void> {
    return this.clearStorageData();
  }
}
