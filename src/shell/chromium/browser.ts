import { spawn } from 'node:child_process';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';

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
  /** Folder of the browser's own files. */
  readonly profile: string;
  readonly isHeadless: boolean;
  /** Further command-line switches. */
  readonly switches: readonly string[];
  /** Called for a window that the program hasn't asked for: a page or the user has opened it. */
  readonly onUnasked: (page: BrowserPage) => void;
  /**
   * Called for every document that any frame asks for, also of a page that the browser has just
   * opened by itself. It waits until the browser is told what to do with it.
   */
  readonly onRequest: (request: PausedRequest, browser: Protocol) => void;
}

/** A page of the browser, as new as it gets. */
export interface BrowserPage {
  readonly protocol: Protocol;
  readonly sessionId: string;
  readonly target: TargetInfo;
}

/** One running Chromium. It ends with the program, however that ends: their pipe closes. */
export interface Browser {
  readonly protocol: Protocol;
  /** Opens a window of its own, without tabs or an address bar. */
  openWindow(adopt: (page: BrowserPage) => void, title?: string): void;
  close(): void;
  /** Settles when the browser has ended. */
  readonly ended: Promise<void>;
}

export const isRoot = process.getuid?.() === 0;
/** How Chromium says that another one has its profile, when it can't hand its window over. */
const PROFILE_IN_USE = 21;
/** A browser that takes longer to close is stuck; one that is killed loses what pages stored last. */
const CLOSE_MS = 10_000;

const HEADLESS_SWITCHES = [
  '--headless',
  // Without a display nobody could choose what a page captures: it may have itself.
  '--auto-accept-this-tab-capture',
  // Further windows have an address bar here, and its suggestions take longer than their pages.
  '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup',
];

const SWITCHES = [
  // Without it, a shared screen has no sound on Linux: an online meeting couldn't be heard.
  '--enable-features=PulseaudioLoopbackForScreenShare',
  // It would ask its maker's server what each form of the program's pages is about.
  '--disable-features=AutofillServerCommunication',
  // Or the system would count its windows among those of a browser.
  '--class=Kelvo',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  // A page that is gone back to would find the program's side of its meeting ended.
  '--disable-back-forward-cache',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-sync',
  '--hide-crash-restore-bubble',
  '--password-store=basic',
  '--autoplay-policy=no-user-gesture-required',
  '--window-size=1200,800',
  // As root, and only then, Chromium won't start with its sandbox. The second keeps its warning out
  // of the window: the program's log has one.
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
  // The first window comes with the browser: a program that starts one wants a window at once.
  const firstUrl = blankPage(1);
  const child = spawn(
    program,
    [
      '--remote-debugging-pipe',
      // Or it would end with its last window, and the next one would wait for a new start.
      '--keep-alive-for-test',
      `--app=${firstUrl}`,
      ...switches,
    ],
    { stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'], env },
  );
  let lastWords = '';
  (child.stdio[2] as Readable).on('data', (words) => {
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
      if (!hasAnswered) {
        fail(`ended before it showed a window: ${whyInUse(code, profile) ?? lastWords}`);
      } else if (code !== 0 && !isClosing) {
        fail(`ended in the middle of its work (${signal ?? code})`);
      }
      resolve();
    });
  });
  let windows = 0;
  /** Windows that have been asked for and aren't there yet, by their first address. */
  const wanted = new Map<string, (page: BrowserPage) => void>();
  /** The window that came with the browser, until it is asked for. */
  let firstPage: BrowserPage | undefined;

  const protocol = connectProtocol(child.stdio[3] as Writable, child.stdio[4] as Readable, receive);
  protocol
    .send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    })
    .then(
      () => (hasAnswered = true),
      () => undefined,
    );

  // The browser's own, because each page's would miss what a page asks for before it is known.
  protocol.post('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });

  function receive(event: ProtocolEvent): void {
    if (event.method === 'Fetch.requestPaused') options.onRequest(event.params, protocol);
    if (event.method !== 'Target.attachedToTarget') return;
    const { sessionId, targetInfo: target } = event.params;
    const page = { protocol, sessionId, target };
    const { url } = target;
    const adopt = wanted.get(url);
    // Until it runs, the window has the address for its title.
    if (isBlankPage(url)) {
      protocol.session(sessionId, () => undefined).post('Runtime.runIfWaitingForDebugger');
    }
    if (adopt) adopt(page);
    else if (url === firstUrl && windows === 0) firstPage = page;
    else options.onUnasked(page);
    wanted.delete(url);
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
        wanted.set(firstUrl, adopt);
        return;
      }
      const url = isHeadless ? emptyPage(windows) : blankPage(windows, title);
      wanted.set(url, adopt);
      if (isHeadless) {
        protocol.post('Target.createTarget', { url, newWindow: true });
        return;
      }
      // The running browser takes the window over from this second start, which ends at once.
      const second = spawn(program, [`--app=${url}`, ...switches], { stdio: 'ignore', env });
      second.on('error', () => undefined);
    },
    close() {
      // With the last window of a browser that has crashed, the program closes it as well.
      isClosing ||= !child.stdio[4]?.destroyed;
      protocol.post('Browser.close');
      setTimeout(() => child.kill('SIGKILL'), CLOSE_MS).unref();
    },
  };
}

/** One switch for each list of features: of several, the browser takes the last one alone. */
export function joinFeatures(switches: readonly string[]): string[] {
  const joined = new Map<string, string>();
  for (const each of switches) {
    const [name, value = ''] = each.split(/=(.*)/s, 2) as [string, string?];
    const before = name.endsWith('able-features') ? joined.get(name) : undefined;
    joined.set(name, before === undefined ? value : `${before},${value}`);
  }
  return Array.from(joined, ([name, value]) => (value ? `${name}=${value}` : name));
}

/** What to tell of a browser that ended at once because another one has its profile. */
function whyInUse(code: number | null, profile: string): string | undefined {
  const reason = 'Kelvo is running already, with the same data folder.';
  if (code === 0) return reason;
  // A lock that was left under another name of the machine is never taken over.
  return code === PROFILE_IN_USE
    ? `${reason} If it isn't, delete ${join(profile, 'SingletonLock')}`
    : undefined;
}
