import { spawn } from 'node:child_process';
import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { finished } from 'node:stream/promises';
import { setTimeout } from 'node:timers/promises';

import { environmentWithoutSecrets } from '../../shared/childEnvironment.ts';
import { blankPage, emptyPage, isBlankPage } from './blankPage.ts';
import {
  connectProtocol,
  type PausedRequest,
  type Protocol,
  type ProtocolEvent,
  type TargetInfo,
} from './protocol.ts';

export interface BrowserOptions {
  readonly program: string;
  /** The folder for the browser's own files. */
  readonly profile: string;
  readonly isHeadless: boolean;
  /** Additional command-line switches. */
  readonly switches: readonly string[];
  /** Called for a window that the program hasn't requested, which a page or the user has opened. */
  readonly onUnrequestedPage: (page: BrowserPage) => void;
  /**
   * Called for every document that any frame requests, even in a page that the program didn't ask for.
   * The request waits until the browser gets a decision.
   */
  readonly onRequest: (request: PausedRequest, browser: Protocol) => void;
}

/** A page of the browser, right after it was created. */
export interface BrowserPage {
  readonly protocol: Protocol;
  readonly sessionId: string;
  readonly target: TargetInfo;
}

/** A running Chromium. It ends with the program, even if that is killed, because their pipe closes. */
export interface Browser {
  readonly protocol: Protocol;
  /** Opens a separate window without tabs or an address bar. */
  openWindow(adopt: (page: BrowserPage) => void, title?: string): void;
  close(): void;
  /** Resolves when the browser has ended. */
  readonly ended: Promise<void>;
}

export const isRoot = process.getuid?.() === 0;
/** Chromium's exit code if another one has its profile and it can't pass its window on. */
const PROFILE_IN_USE = 21;
/** A browser that takes longer to close is stuck. Killing it loses the last data that pages stored. */
const CLOSE_MS = 10_000;
const LAST_WORDS_MS = 1_000;

/** Nobody sits in front of a headless browser, so it starts with less. */
export const QUICK_START = [
  // Otherwise it spends more time on what its user may do next, such as typing an address, than on its
  // pages.
  '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,SpareRendererForSitePerProcess',
  // Without a process of its own for the network.
  '--enable-features=NetworkServiceInProcess2',
];

const HEADLESS_SWITCHES = [
  '--headless',
  // Without a display, nobody could choose what a page captures, so it may capture itself.
  '--auto-accept-this-tab-capture',
  ...QUICK_START,
];

const SWITCHES = [
  // Without this, a shared screen has no audio on Linux, so an online meeting couldn't be heard.
  '--enable-features=PulseaudioLoopbackForScreenShare',
  // Otherwise it would ask its maker's server what each form on the program's pages is for.
  '--disable-features=AutofillServerCommunication',
  // Otherwise the system would group its windows with those of the browser.
  '--class=Kelvo',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  // A page restored by "back" would find that the program's side of its meeting has ended.
  '--disable-back-forward-cache',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-sync',
  '--hide-crash-restore-bubble',
  '--password-store=basic',
  '--autoplay-policy=no-user-gesture-required',
  '--window-size=1200,800',
  // As root, and only then, Chromium won't start with its sandbox. The second switch keeps the warning
  // about that out of the window; the program's log contains one.
  ...(isRoot ? ['--no-sandbox', '--test-type'] : []),
];

export function launchBrowser(options: BrowserOptions): Browser {
  const { program, profile, isHeadless } = options;
  const switches = joinFeatures([
    `--user-data-dir=${profile}`,
    ...(isHeadless ? HEADLESS_SWITCHES : []),
    ...SWITCHES,
    ...options.switches,
  ]);
  const env = environmentWithoutSecrets();
  // The first window comes with the browser, since a program that starts one needs a window
  // immediately.
  const firstUrl = blankPage(1);
  const child = spawn(
    program,
    [
      '--remote-debugging-pipe',
      // Otherwise the browser would end with its last window, and the next one would have to wait for a
      // new start.
      '--keep-alive-for-test',
      `--app=${firstUrl}`,
      ...switches,
    ],
    { stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'], env },
  );
  let lastWords = '';
  const stderr = child.stdio[2] as Readable;
  stderr.on('data', (words) => {
    lastWords = (lastWords + String(words)).slice(-1_000);
  });
  let hasAnswered = false;
  let isClosing = false;
  const fail = (what: string) => {
    console.error(`[shell] Chromium ${what}`);
    process.exitCode = 1;
  };
  const ended = new Promise<void>((resolve) => {
    child.once('error', (error) => {
      fail(`can't be started: ${error.message}`);
      resolve();
    });
    child.once('exit', (code, signal) => {
      if (hasAnswered) {
        if (code !== 0 && !isClosing) fail(`exited unexpectedly (${signal ?? code})`);
        resolve();
        return;
      }
      const explain = () => {
        fail(`exited before it showed a window: ${whyInUse(code, profile) ?? lastWords}`);
        resolve();
      };
      // What it wrote last often arrives after its end. A process that it left behind could keep the
      // pipe open.
      void Promise.race([finished(stderr), setTimeout(LAST_WORDS_MS)]).then(explain, explain);
    });
  });
  let windows = 0;
  /** Windows that have been requested but don't exist yet, by their first address. */
  const pending = new Map<string, (page: BrowserPage) => void>();
  /** The window that came with the browser, until it is requested. */
  let firstPage: BrowserPage | undefined;

  const protocol = connectProtocol(child.stdio[3] as Writable, child.stdio[4] as Readable, receive);
  const answered = protocol.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'page' }],
  });
  answered.then(
    () => (hasAnswered = true),
    () => undefined,
  );

  // Uses the browser's own session, because a page's session would miss everything that is requested
  // before the page is known.
  protocol.post('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });

  function receive(event: ProtocolEvent): void {
    if (event.method === 'Fetch.requestPaused') options.onRequest(event.params, protocol);
    if (event.method !== 'Target.attachedToTarget') return;
    const { sessionId, targetInfo: target } = event.params;
    const page = { protocol, sessionId, target };
    const { url } = target;
    const adopt = pending.get(url);
    // Until this runs, the window's title is its address.
    if (isBlankPage(url)) {
      protocol.session(sessionId, () => undefined).post('Runtime.runIfWaitingForDebugger');
    }
    if (adopt) adopt(page);
    else if (url === firstUrl && windows === 0) firstPage = page;
    else options.onUnrequestedPage(page);
    pending.delete(url);
  }

  /**
   * The running browser takes over the window from this second start, which ends immediately. If the
   * browser or the program ends first, so does the second start, instead of becoming a browser itself.
   */
  function openThroughSecondStart(url: string): void {
    const second = spawn(program, ['--remote-debugging-pipe', `--app=${url}`, ...switches], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      env,
    });
    second.on('error', () => undefined);
    void ended.then(() => second.kill());
  }

  return {
    protocol,
    ended,
    openWindow(adopt, title) {
      windows += 1;
      if (windows === 1 && firstPage) {
        adopt(firstPage);
        return;
      }
      if (windows === 1) {
        pending.set(firstUrl, adopt);
        return;
      }
      const url = isHeadless ? emptyPage(windows) : blankPage(windows, title);
      pending.set(url, adopt);
      if (isHeadless) {
        protocol.post('Target.createTarget', { url, newWindow: true });
        return;
      }
      // Before the browser answers, it may not have locked its profile yet. The second start would then
      // take the profile, and show a blank window that belongs to nobody.
      answered.then(
        () => openThroughSecondStart(url),
        () => undefined,
      );
    },
    close() {
      // When a browser crashes, the program closes it along with its last window.
      isClosing ||= !child.stdio[4]?.destroyed;
      protocol.post('Browser.close');
      void setTimeout(CLOSE_MS, undefined, { ref: false }).then(() => child.kill('SIGKILL'));
    },
  };
}

/** Combines the switches for each list of features, because the browser uses only the last one. */
export function joinFeatures(switches: readonly string[]): string[] {
  const joined = new Map<string, string>();
  for (const each of switches) {
    const [name, value = ''] = each.split(/=(.*)/s, 2) as [string, string?];
    const before = name.endsWith('able-features') ? joined.get(name) : undefined;
    joined.set(name, before === undefined ? value : `${before},${value}`);
  }
  return Array.from(joined, ([name, value]) => (value ? `${name}=${value}` : name));
}

/** Returns an explanation if the browser ended immediately because another one has its profile. */
function whyInUse(code: number | null, profile: string): string | undefined {
  const lock = join(profile, 'SingletonLock');
  // Without a lock, only the browser's own words say what is wrong. It is a link that leads nowhere.
  if (!lstatSync(lock, { throwIfNoEntry: false })) return undefined;
  const reason = 'Kelvo is already running with the same data folder.';
  if (code === 0) return reason;
  // A lock from when the machine had another name is never taken over.
  return code === PROFILE_IN_USE ? `${reason} If it isn't, delete ${lock}` : undefined;
}
