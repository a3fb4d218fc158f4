import { mkdtempSync } from 'node:fs';
import { join } from 'node:path';

import { inject, onTestFinished } from 'vitest';

import { emptyPage } from './blankPage.ts';
import { type Browser, type BrowserOptions, type BrowserPage, launchBrowser } from './browser.ts';

/** A program whose windows are in the shared browser. */
interface Guest {
  readonly options: BrowserOptions;
  /** Its windows that have been requested but don't exist yet, by their first address. */
  readonly pending: Map<string, (page: BrowserPage) => void>;
  readonly targets: Set<string>;
}

interface SharedBrowser {
  readonly browser: Browser;
  /** By the ids of their browser contexts, which share neither cookies nor storage. */
  readonly guests: Map<string, Guest>;
}

/** The worker's browser, which all its tests use and which ends with it. */
let shared: SharedBrowser | undefined;
let windows = 0;

/**
 * Replaces `launchBrowser` in tests, since starting a browser takes longer than most of them. Each call
 * gets a context of its own, as if it were a new browser with an empty profile, until the test ends.
 */
export function borrowBrowser(options: BrowserOptions): Browser {
  const browser = borrowForFile(options);
  onTestFinished(async () => {
    browser.close();
    await browser.ended;
  });
  return browser;
}

/** Like `borrowBrowser`, until the caller closes it. */
export function borrowForFile(options: BrowserOptions): Browser {
  const { browser, guests } = (shared ??= startShared(options.program));
  const { protocol } = browser;
  const guest: Guest = { options, pending: new Map(), targets: new Set() };
  const context = protocol.send('Target.createBrowserContext').then(({ browserContextId }) => {
    guests.set(browserContextId, guest);
    return { browserContextId };
  });
  let onClosed = (): void => undefined;
  const closed = new Promise<void>((resolve) => (onClosed = resolve));
  const close = async () => {
    // Later tests don't wait for a browser that hangs.
    const isStuck = setTimeout(() => {
      if (shared?.browser === browser) shared = undefined;
      browser.close();
    }, inject('patienceMs'));
    try {
      const own = await context;
      guests.delete(own.browserContextId);
      await protocol.send('Target.disposeBrowserContext', own);
    } catch {
      // It has been closed before, or the browser has ended.
    }
    clearTimeout(isStuck);
    onClosed();
  };
  return {
    protocol,
    ended: Promise.race([closed, browser.ended]),
    openWindow(adopt) {
      windows += 1;
      const url = emptyPage(windows);
      guest.pending.set(url, adopt);
      context
        .then((own) => protocol.send('Target.createTarget', { url, newWindow: true, ...own }))
        .catch(() => undefined);
    },
    close: () => void close(),
  };
}

function startShared(program: string): SharedBrowser {
  const guests: SharedBrowser['guests'] = new Map();
  const browser = launchBrowser({
    program,
    profile: mkdtempSync(join(inject('buildFolder'), 'browser-')),
    isHeadless: true,
    switches: [],
    onUnrequestedPage(page) {
      const { browserContextId = '', targetId, url } = page.target;
      const guest = guests.get(browserContextId);
      const adopt = guest?.pending.get(url);
      guest?.targets.add(targetId);
      guest?.pending.delete(url);
      if (adopt) adopt(page);
      else if (guest) guest.options.onUnrequestedPage(page);
      else page.protocol.post('Target.closeTarget', { targetId });
    },
    onRequest(request, protocol) {
      const guest = Array.from(guests.values()).find(({ targets }) => targets.has(request.frameId));
      if (guest) guest.options.onRequest(request, protocol);
      else protocol.post('Fetch.continueRequest', { requestId: request.requestId });
    },
  });
  // After a crash, the next test starts another one.
  void browser.ended.then(() => {
    if (shared?.browser === browser) shared = undefined;
  });
  return { browser, guests };
}
