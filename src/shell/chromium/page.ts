import { EventEmitter } from 'node:events';

import type { ShellNavigation, ShellPage, ShellStartedNavigation } from '../types.ts';
import { isBlankPage } from './blankPage.ts';
import { consoleMessage } from './consoleMessage.ts';
import { readLoadFailure } from './loadFailure.ts';
import { createOwnLoads } from './ownLoads.ts';
import { createPageCalls, type PageCalls } from './pageCalls.ts';
import { installScripts, type PageScripts } from './pageScripts.ts';
import type { Permissions } from './permissions.ts';
import type {
  EventParams,
  PausedRequest,
  ProtocolEvent,
  ProtocolSession,
  TargetInfo,
} from './protocol.ts';
import type { Router } from './router.ts';

interface PageOptions {
  readonly router: Router;
  readonly permissions: Permissions;
  /** Run in each document before its own scripts. A page without them gets no bridge. */
  readonly scripts: PageScripts | undefined;
  /** Whether the page may run its own scripts. */
  readonly runsScripts: boolean;
  /** Returns whether the page's captures of a screen or tab should include its audio. */
  readonly wantsSystemAudio: (page: ShellPage) => boolean;
  readonly isHeadless: boolean;
}

type OpenHandler = Parameters<ShellPage['setWindowOpenHandler']>[0];

/** What connects the page to the browser. */
interface Connection {
  readonly browser: ProtocolSession;
  readonly session: ProtocolSession;
  readonly calls: PageCalls;
  /** The browser's id for the page's top frame. */
  readonly topFrame: string;
}

let lastPageId = 0;

/**
 * The content of a window: where it is, where it may go, and what it requests from the program.
 *
 * | stage | from | to |
 * |---|---|---|
 * | not created yet: loads wait for `ready` | the constructor | `attach` |
 * | blank: `getURL` returns nothing | `attach` | the first document, in `#showDocument` |
 * | shows a document, or the browser's error page instead | `#showDocument` | the next document |
 * | leaves its document, unless somebody stops it | the first sign of a navigation | its end |
 * | closed | `detach` | |
 */
export class Page extends EventEmitter implements ShellPage {
  readonly id: number;
  /** Resolves once the browser has created the page and everything is ready for its first load. */
  readonly ready: Promise<ProtocolSession>;
  #setReady!: (session: ProtocolSession) => void;
  #setNeverReady!: (reason: Error) => void;
  /** Resolves when the window's blank page has loaded, or the user has stopped that. */
  readonly #isBlank: Promise<void>;
  #setBlank!: () => void;
  readonly #options: PageOptions;
  #connection: Connection | undefined;
  #url = '';
  /**
   * If the page that opened this one can access it, the first document inherits the globals of the blank
   * one before it, and no script runs before its own. So an empty document inherits them, and the real
   * one is loaded after it.
   */
  #globals: 'inherited' | 'being replaced' | 'own' = 'own';
  /** The browser shows its error page instead of this one. */
  #isUnreachable = false;
  /** The window's history still contains its blank page. */
  #beginsBlank = true;
  /** These pass no guard. */
  readonly #loads = createOwnLoads();
  #latestLoad: string | undefined;
  /** The blank page is coming back, because somebody reloaded before the first document arrived. */
  #isBlankAgain = false;
  #isDestroyed = false;
  #asksBeforeClosing = false;
  /** The document is about to be replaced by another one. */
  #isLeaving = false;
  /** Judges the first address of a page that the program hasn't requested, until it has one. */
  #judgeStart: ((url: string) => boolean) | undefined;
  #openHandler: OpenHandler = () => ({ action: 'allow' });

  constructor(options: PageOptions) {
    super();
    lastPageId += 1;
    this.id = lastPageId;
    this.#options = options;
    this.ready = new Promise((resolve, reject) => {
      this.#setReady = resolve;
      this.#setNeverReady = reject;
    });
    this.ready.catch(() => undefined);
    this.#isBlank = new Promise((resolve) => (this.#setBlank = resolve));
  }

  /** Takes over a page that the browser has created but not loaded yet. */
  attach(browser: ProtocolSession, session: ProtocolSession, target: TargetInfo): void {
    const { router, permissions, scripts, runsScripts, wantsSystemAudio, isHeadless } =
      this.#options;
    const topFrame = target.targetId;
    const calls = createPageCalls(session, topFrame, {
      page: this,
      router,
      mayOpenWindow: (url) => this.mayOpenWindow(url),
      onFocus: () => this.emit('focus'),
      askForCapture: async ({ url, parent }, permission, mediaTypes) => ({
        isGranted: await permissions.askForCapture(
          this,
          { url, isMainFrame: parent === null },
          permission,
          mediaTypes,
        ),
        withSystemAudio: wantsSystemAudio(this),
        isAttended: !isHeadless,
      }),
    });
    this.#connection = { browser, session, calls, topFrame };
    if (target.canAccessOpener) this.#globals = 'inherited';
    session.post('Page.enable');
    session.post('Runtime.enable');
    session.post('Log.enable');
    // The browser doesn't keep this command in order with the others, so a load could overtake it.
    const scriptsSettled =
      runsScripts || session.send('Emulation.setScriptExecutionDisabled', { value: true });
    installScripts(session, scripts);
    Promise.all([session.send('Runtime.runIfWaitingForDebugger'), scriptsSettled]).then(
      () => this.#setReady(session),
      () => undefined,
    );
  }

  receive(event: ProtocolEvent): void {
    const { calls, topFrame } = this.#connection ?? {};
    calls?.follow(event);
    switch (event.method) {
      case 'Page.frameStartedNavigating': {
        const { url, frameId, navigationType } = event.params;
        if (isBlankPage(url)) this.#isBlankAgain = navigationType.startsWith('reload');
        // Navigations within a document are reported after they have happened.
        if (/sameDocument/i.test(navigationType)) break;
        if (frameId === topFrame) this.#isLeaving = true;
        if (isBlankPage(url)) break;
        this.#startNavigation({ url, isMainFrame: frameId === topFrame });
        break;
      }
      case 'Page.frameNavigated':
        if (event.params.frame.id === topFrame) this.#showDocument(event.params.frame);
        break;
      case 'Page.navigatedWithinDocument':
        if (event.params.frameId === topFrame) {
          this.#url = event.params.url;
          this.#startNavigation({ url: this.#url, isSameDocument: true });
        }
        break;
      case 'Page.frameScheduledNavigation':
        if (event.params.frameId === topFrame) {
          this.#isLeaving = true;
          this.#judgeOtherLink(event.params.url);
        }
        break;
      case 'Page.frameClearedScheduledNavigation':
        if (event.params.frameId === topFrame) this.#isLeaving = false;
        break;
      case 'Page.domContentEventFired':
        if (this.#url && !this.#isUnreachable) this.emit('dom-ready');
        break;
      case 'Page.loadEventFired':
        if (this.#url) this.#forgetBlankPage();
        this.#loads.onLoaded();
        if (this.#isUnreachable) this.#reportFailure(this.#url);
        else if (this.#url) this.emit('did-finish-load');
        break;
      case 'Page.frameStoppedLoading':
        // A page that tried to leave while it was loading doesn't continue, and never says so.
        if (event.params.frameId === topFrame) {
          this.#isLeaving = false;
          this.#setBlank();
          this.#loads.onLoaded();
        }
        break;
      case 'Page.javascriptDialogOpening':
        this.#answerDialog(event.params.type === 'beforeunload');
        break;
      case 'Inspector.targetCrashed':
        this.emit('render-process-gone');
        break;
      case 'Runtime.consoleAPICalled':
      case 'Runtime.exceptionThrown':
      case 'Log.entryAdded':
        if (this.listenerCount('console-message') > 0) {
          this.emit('console-message', consoleMessage(event));
        }
        break;
    }
  }

  /** The window has closed. */
  detach(closed = new Error('The window has closed')): void {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    this.#setNeverReady(closed);
    this.#loads.fail(closed);
    this.emit('destroyed');
  }

  getURL(): string {
    return this.#url;
  }

  isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  setWindowOpenHandler(handler: OpenHandler): void {
    this.#openHandler = handler;
  }

  mayOpenWindow(url: string): boolean {
    return this.#openHandler({ url }).action === 'allow';
  }

  /**
   * Has the first address of a page that the program hasn't requested judged. Call this before
   * `attach`.
   */
  judgeStart(judge: (url: string) => boolean): void {
    this.#judgeStart = judge;
  }

  send(channel: string, ...args: unknown[]): void {
    this.#connection?.calls.push(channel, args);
  }

  /**
   * While this is on, the page can't be reloaded or left, and a window that the user closes stays open
   * and emits `held`.
   */
  hold(isHeld: boolean): void {
    this.#asksBeforeClosing = isHeld;
    this.#connection?.calls.hold(isHeld);
  }

  openDevTools(): void {
    console.log('Press F12 in the window for its developer tools.');
  }

  /**
   * Resolves when the page has loaded. Rejects if it can't be loaded, or if another load replaces it.
   */
  load(url: string): Promise<void> {
    this.#latestLoad = url;
    const prepared = this.ready.then((session) => {
      this.#prepare(url);
      const isFirst = this.#url === '' && !this.#options.scripts;
      return isFirst && url.startsWith('data:text/html')
        ? () => this.#fillBlankPage(session, url)
        : () => session.send('Page.navigate', { url });
    });
    return this.#loads.start(url, prepared);
  }

  /**
   * Writes a page that the program has made into the blank one. If it were a navigation, the window
   * would show the page's address as its title while it loads, and Escape would stop it.
   */
  async #fillBlankPage(session: ProtocolSession, url: string): Promise<object> {
    const { frame } = (await session.send('Page.getFrameTree')).frameTree;
    if (!isBlankPage(frame.url + (frame.urlFragment ?? ''))) await this.#isBlank;
    const html = await (await fetch(url)).text();
    this.#url = url;
    await session.send('Page.setDocumentContent', { frameId: frame.id, html });
    return {};
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    const session = await this.ready;
    await this.#loads.finished();
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression: code,
      awaitPromise: true,
      returnByValue: true,
      userGesture,
    });
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    }
    return result.value;
  }

  /** Tells the browser what the page at this address may use, before it gets there. */
  #prepare(url: string): void {
    if (this.#connection) this.#options.permissions.prepare(this.#connection.browser, url);
  }

  /** Nobody should be able to go back there. The browser refuses this while a page is arriving. */
  #forgetBlankPage(): void {
    if (this.#beginsBlank) this.#connection?.session.post('Page.resetNavigationHistory');
    this.#beginsBlank = false;
  }

  #reportFailure(url: string): void {
    if (!this.#connection || this.listenerCount('did-fail-load') === 0) return;
    readLoadFailure(this.#connection.session).then(
      ({ code, name }) => this.emit('did-fail-load', {}, code, name, url, true),
      // The page has moved on.
      () => undefined,
    );
  }

  /** The user answers the browser's own dialogs, except for the one that appears for a held window. */
  #answerDialog(isAtEnd: boolean): void {
    const isHeld = this.#asksBeforeClosing && isAtEnd;
    // Without a display nobody could answer, and the page would be stuck.
    if (!this.#options.isHeadless && !isHeld) return;
    this.#connection?.session.post('Page.handleJavaScriptDialog', { accept: isAtEnd && !isHeld });
    if (isHeld && !this.#isLeaving) this.emit('held');
  }

  #startNavigation(navigation: ShellStartedNavigation): void {
    this.emit('did-start-navigation', navigation);
  }

  /**
   * Every document of the top frame is checked here before anything leaves the machine, and once more
   * with its answer. The only exceptions are documents of a site that has been shown before and answers
   * through a service worker.
   */
  judgeRequest(request: PausedRequest): void {
    if (!this.#connection) return;
    const { browser } = this.#connection;
    const { requestId, redirectedRequestId, responseStatusCode, responseErrorReason } = request;
    const { url, method } = request.request;
    if (responseStatusCode !== undefined || responseErrorReason !== undefined) {
      this.#options.permissions.passAnswer(browser, request);
      return;
    }
    const isRedirect = redirectedRequestId !== undefined;
    const isOwnLoad = !isRedirect && this.#loads.includes(url);
    if (!this.#mayStart(url) || (!isOwnLoad && !this.#mayGo(isRedirect, url))) {
      browser.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      return;
    }
    if (this.#globals === 'inherited' && method === 'GET') {
      this.#globals = 'being replaced';
      browser.post('Fetch.fulfillRequest', { requestId, responseCode: 200 });
      return;
    }
    if (!isOwnLoad) this.#prepare(url);
    browser.post('Fetch.continueRequest', { requestId, interceptResponse: true });
  }

  #mayStart(url: string): boolean {
    const judge = this.#judgeStart;
    this.#judgeStart = undefined;
    return judge?.(url) ?? true;
  }

  #mayGo(isRedirect: boolean, url: string): boolean {
    let isPrevented = false;
    const navigation: ShellNavigation = {
      url,
      isMainFrame: true,
      preventDefault: () => (isPrevented = true),
    };
    this.emit(isRedirect ? 'will-redirect' : 'will-navigate', navigation);
    return !isPrevented;
  }

  /**
   * Handles links that never become a request, such as mail links. None of them leads anywhere, because
   * the bridge's world or the browser has already stopped it.
   */
  #judgeOtherLink(url: string): void {
    const isFromFile = this.#url.startsWith('file:');
    if (url.startsWith('file:') ? isFromFile : /^https?:/i.test(url)) return;
    if (/^javascript:/i.test(url)) return;
    this.emit('will-navigate', { url, isMainFrame: true, preventDefault: () => undefined });
  }

  #showDocument(frame: EventParams<'Page.frameNavigated'>['frame']): void {
    const url = frame.url + (frame.urlFragment ?? '');
    this.#loads.onDocument(frame.loaderId);
    if (isBlankPage(url)) {
      if (this.#isBlankAgain && this.#latestLoad) this.load(this.#latestLoad).catch(() => 0);
      this.#isBlankAgain = false;
      return;
    }
    // A document without a request, such as an empty one, is judged when it appears.
    if (!this.#mayStart(url)) return;
    if (this.#globals === 'being replaced') {
      this.#globals = 'own';
      this.load(url).catch(() => undefined);
      return;
    }
    this.#isUnreachable = frame.unreachableUrl !== undefined;
    this.#url = frame.unreachableUrl ?? url;
    if (!this.#isUnreachable) this.emit('did-navigate');
  }
}
