import { rm } from 'node:fs/promises';

import type { ShellSession } from '../types.ts';
import type { Browser, BrowserOptions, launchBrowser } from './browser.ts';
import { applyPreferences } from './browserPreferences.ts';
import { createPermissions } from './permissions.ts';

interface BrowserSessionOptions extends BrowserOptions {
  /** Whether anything that its pages store survives the session's last window. */
  readonly isKept: boolean;
  readonly launch: typeof launchBrowser;
}

/** Windows that share cookies, storage and permissions: one browser with its own profile. */
export class BrowserSession implements ShellSession {
  readonly permissions = createPermissions();
  readonly setPermissionRequestHandler = this.permissions.setPermissionRequestHandler;
  readonly setPermissionCheckHandler = this.permissions.setPermissionCheckHandler;
  readonly #options: BrowserSessionOptions;
  #browser: Promise<Browser> | undefined;
  #userAgent: string | undefined;
  /** Two browsers never share a profile, so each waits for the previous one to end. */
  #ended: Promise<unknown> = Promise.resolve();

  constructor(options: BrowserSessionOptions) {
    this.#options = options;
  }

  /**
   * Returns the session's browser, and starts it if it isn't running. Rejects if its profile can't be
   * written, as on a full disk. The next call then tries again.
   */
  start(addedSwitches: readonly string[] = []): Promise<Browser> {
    this.#browser ??= this.#ended
      .then(() => this.#launch(addedSwitches))
      .catch((error: unknown) => {
        this.#browser = undefined;
        throw error;
      });
    return this.#browser;
  }

  async stop(): Promise<void> {
    const browser = await this.#browser?.catch(() => undefined);
    browser?.close();
    await this.#ended;
  }

  /** Closes everything that is open in the session and deletes everything that it has stored. */
  async clearStorageData(): Promise<void> {
    await this.stop();
    await this.#deleteProfile();
  }

  /** The cache is part of the profile. */
  clearCache(): Promise<void> {
    return this.clearStorageData();
  }

  setUserAgent(userAgent: string): void {
    this.#userAgent = userAgent;
  }

  readonly cookies: ShellSession['cookies'] = {
    get: async ({ domain, name }) => {
      const browser = await this.#browser;
      const { cookies = [] } = (await browser?.protocol.send('Storage.getCookies')) ?? {};
      return cookies.filter(
        (cookie) => cookie.name === name && `.${cookie.domain}`.endsWith(`.${domain}`),
      );
    },
  };

  async #launch(addedSwitches: readonly string[]): Promise<Browser> {
    const { isKept, profile, switches, launch } = this.#options;
    // A killed program leaves its last profile behind.
    if (!isKept) await this.#deleteProfile();
    await applyPreferences(profile);
    const browser = launch({
      ...this.#options,
      // Without the last switch, addresses would be written to the profile's history.
      switches: [
        ...switches,
        ...addedSwitches,
        ...(isKept ? [] : ['--incognito']),
        ...(this.#userAgent === undefined ? [] : [`--user-agent=${this.#userAgent}`]),
      ],
    });
    this.#ended = browser.ended.then(async () => {
      this.#browser = undefined;
      if (!isKept) await this.#deleteProfile().catch(() => undefined);
    });
    return browser;
  }

  #deleteProfile(): Promise<void> {
    // The browser's helper processes may still be writing while they end.
    return rm(this.#options.profile, { recursive: true, force: true, maxRetries: 5 });
  }
}
