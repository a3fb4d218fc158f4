import { EventEmitter } from 'node:events';

import type { Protocol as Devtools } from 'devtools-protocol';
import type { BrowserWindowConstructorOptions, Rectangle } from 'electron';

import type { ShellWindow } from '../types.ts';
import type { BrowserPage } from './browser.ts';
import type { Page } from './page.ts';
import type { ProtocolEvent, ProtocolSession } from './protocol.ts';

const CLOSE_AGAIN_MS = 250;
/** A page that is only busy answers sooner. */
const HANGS_MS = 15_000;

/** A Chromium window around one of the program's pages. */
export class Window extends EventEmitter implements ShellWindow {
  readonly webContents: Page;
  readonly options: BrowserWindowConstructorOptions;
  /** The browser's id for the page, once it has one. */
  targetId: string | undefined;
  /** Whether to leave it out of the program's own screen captures. */
  isProtected = false;
  /** Undefined before the browser has opened the window, and after it has closed it. */
  #browser: ProtocolSession | undefined;
  #session: ProtocolSession | undefined;
  /** Identifies the window in commands about its bounds. */
  #windowId: Promise<number> | undefined;
  #bounds: Rectangle;
  /** Resolves when the window has its position on the screen. */
  readonly #placed: Promise<void>;
  #setPlaced!: () => void;
  #isMaximized = false;
  /** Modal windows above this one, newest last. */
  readonly #modals = new Set<Window>();
  #isClosing = false;
  #watch: NodeJS.Timeout | undefined;

  constructor(page: Page, options: BrowserWindowConstructorOptions) {
    super();
    this.webContents = page;
    this.options = options;
    this.#bounds = { x: 0, y: 0, width: 800, height: 600, ...definedBounds(options) };
    this.#placed = new Promise((resolve) => (this.#setPlaced = resolve));
    // A child window closes together with its parent.
    options.parent?.once('closed', () => this.#end());
    if (options.modal && options.parent) (options.parent as unknown as Window).#putBehind(this);
    page.once('did-finish-load', () => this.emit('ready-to-show'));
    // The browser doesn't keep windows in order, so a single click would hide a dialog permanently.
    page.on('focus', () => Array.from(this.#modals).at(-1)?.focus());
    page.on('held', () => this.close());
  }

  /** Takes over the page that the browser has opened for this window. */
  attach({ protocol, sessionId, target }: BrowserPage): void {
    const session = protocol.session(sessionId, (event) => this.#receive(event));
    this.#browser = protocol;
    this.#session = session;
    this.targetId = target.targetId;
    this.webContents.attach(protocol, session, target);
    if (this.#isClosing) {
      this.#end();
      return;
    }
    this.#windowId = session.send('Browser.getWindowForTarget').then(({ windowId }) => windowId);
    void this.#place();
  }

  #putBehind(modal: Window): void {
    this.#modals.add(modal);
    modal.once('closed', () => this.#modals.delete(modal));
  }

  loadURL(url: string): Promise<void> {
    return this.webContents.load(url);
  }

  show(): void {
    this.focus();
  }

  focus(): void {
    this.#session?.post('Page.bringToFront');
  }

  close(): void {
    let isPrevented = false;
    this.emit('close', { preventDefault: () => (isPrevented = true) });
    if (!isPrevented) this.#end();
  }

  #end(): void {
    this.#isClosing = true;
    if (!this.#browser || !this.targetId) return;
    this.#browser.post('Target.closeTarget', { targetId: this.targetId });
    // The browser forgets this while the page changes.
    setTimeout(() => this.#end(), CLOSE_AGAIN_MS).unref();
  }

  destroy(): void {
    this.#end();
    this.markClosed();
  }

  hold(isHeld: boolean): void {
    this.webContents.hold(isHeld);
    clearInterval(this.#watch);
    if (isHeld) this.#watch = this.#watchForHang();
  }

  /**
   * The browser lets nobody close a held window while its page hangs, and reports neither the hang nor
   * the attempt.
   */
  #watchForHang(): NodeJS.Timeout {
    let isWaiting = false;
    const ask = async () => {
      isWaiting = true;
      await this.#session?.send('Runtime.evaluate', { expression: '0' }).catch(() => undefined);
      isWaiting = false;
    };
    return setInterval(() => {
      if (isWaiting) this.emit('unresponsive');
      else void ask();
    }, HANGS_MS).unref();
  }

  isDestroyed(): boolean {
    return this.webContents.isDestroyed();
  }

  minimize(): void {
    void this.#setBounds({ windowState: 'minimized' });
  }

  maximize(): void {
    this.#isMaximized = true;
    void this.#setBounds({ windowState: 'maximized' });
  }

  unmaximize(): void {
    this.#isMaximized = false;
    void this.#setBounds({ windowState: 'normal' });
  }

  isMaximized(): boolean {
    return this.#isMaximized;
  }

  getBounds(): Rectangle {
    return { ...this.#bounds };
  }

  setContentProtection(enable: boolean): void {
    this.isProtected = enable;
    if (enable) console.warn("Other programs' screen captures can show this window.");
  }

  #receive(event: ProtocolEvent): void {
    if (event.method === 'Target.detachedFromTarget') {
      this.#browser = undefined;
      this.markClosed();
      return;
    }
    this.webContents.receive(event);
    if (event.method === 'Page.frameResized') void this.#readBounds();
  }

  /**
   * The browser has closed the window, or has ended without ever opening it. `reason` says why it
   * couldn't be opened.
   */
  markClosed(reason?: Error): void {
    if (this.isDestroyed()) return;
    this.webContents.detach(reason);
    this.emit('closed', reason);
  }

  /**
   * Where the program doesn't specify a position, the page that opens the window or the system decides.
   */
  async #place(): Promise<void> {
    const { parent, modal = false, width = 800, height = 600 } = this.options;
    // Both may be opened at once, and the system decides where the parent goes.
    if (parent) await (parent as unknown as Window).#placed;
    const {
      x: left,
      y: top,
      ...size
    } = {
      ...(parent && placeOver(parent.getBounds(), { width, height }, modal)),
      ...definedBounds(this.options),
    };
    void this.#setBounds({
      ...size,
      ...(left !== undefined && { left }),
      ...(top !== undefined && { top }),
    });
    await this.#readBounds();
    if (left === undefined && top === undefined) await this.#moveOntoScreen();
    this.#setPlaced();
  }

  /**
   * The browser opens a window where the last one was closed. That may have been a dialog, which is
   * smaller.
   */
  #moveOntoScreen(): Promise<void> {
    return this.#withWindowId(async (session) => {
      const { result } = await session.send('Runtime.evaluate', {
        expression: '[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]',
        returnByValue: true,
      });
      const [x, y, width, height] = result.value as [number, number, number, number];
      const { x: left, y: top, ...size } = this.#bounds;
      const moved = {
        left: Math.max(x, Math.min(left, x + width - size.width)),
        top: Math.max(y, Math.min(top, y + height - size.height)),
      };
      if (moved.left === left && moved.top === top) return;
      await this.#setBounds(moved);
      await this.#readBounds();
    });
  }

  #setBounds(bounds: Devtools.Browser.Bounds): Promise<void> {
    return this.#withWindowId((session, windowId) =>
      session.send('Browser.setWindowBounds', { windowId, bounds }),
    );
  }

  /** The user can also move and resize the window, and the browser only reports the latter. */
  #readBounds(): Promise<void> {
    return this.#withWindowId(async (session) => {
      const { bounds } = await session.send('Browser.getWindowForTarget');
      const { left = 0, top = 0, width = 0, height = 0, windowState } = bounds;
      this.#bounds = { x: left, y: top, width, height };
      this.#isMaximized = windowState === 'maximized';
      // The browser doesn't support a minimum size, so a window that has become too small grows back.
      const { minWidth = 0, minHeight = 0 } = this.options;
      if (windowState === 'normal' && (width < minWidth || height < minHeight)) {
        await this.#setBounds({
          width: Math.max(width, minWidth),
          height: Math.max(height, minHeight),
        });
      }
    });
  }

  /** Bounds only affect appearance, and a window that closes in the meantime has none. */
  async #withWindowId(
    act: (session: ProtocolSession, windowId: number) => Promise<unknown>,
  ): Promise<void> {
    try {
      if (this.#session && this.#windowId) await act(this.#session, await this.#windowId);
    } catch {
      return;
    }
  }
}

function definedBounds(options: BrowserWindowConstructorOptions): Partial<Rectangle> {
  const names = ['x', 'y', 'width', 'height'] as const;
  return Object.fromEntries(
    names.flatMap((name) => (options[name] === undefined ? [] : [[name, options[name]]])),
  );
}

/** Centred. A modal window is placed at the top, so that the page isn't hidden behind it. */
function placeOver(
  parent: Rectangle,
  { width, height }: { width: number; height: number },
  isModal: boolean,
): { x: number; y: number } {
  return {
    x: Math.round(parent.x + (parent.width - width) / 2),
    y: isModal ? parent.y : Math.round(parent.y + (parent.height - height) / 2),
  };
}
