import { EventEmitter } from 'node:events';

import type { Protocol as Devtools } from 'devtools-protocol';
import type { BrowserWindowConstructorOptions, Rectangle } from 'electron';

import type { ShellWindow } from '../types.ts';
import type { BrowserPage } from './browser.ts';
import type { Page } from './page.ts';
import type { ProtocolEvent, ProtocolSession } from './protocol.ts';

const CLOSE_AGAIN_MS = 250;

/** A window of Chromium's around one of the program's pages. */
export class Window extends EventEmitter implements ShellWindow {
  readonly webContents: Page;
  readonly options: BrowserWindowConstructorOptions;
  /** The browser's name for the page, once there is one. */
  targetId: string | undefined;
  /** Whether the program's own pictures of the screen leave it out. */
  isProtected = false;
  /** None before the browser has opened the window, and once it has closed it. */
  #browser: ProtocolSession | undefined;
  #session: ProtocolSession | undefined;
  /** Names the window where its bounds are concerned. */
  #windowId: Promise<number> | undefined;
  #bounds: Rectangle;
  /** Settles when the window has its place on the screen. */
  readonly #placed: Promise<void>;
  #setPlaced!: () => void;
  #isMaximized = false;
  /** Modal windows over this one, the latest last. */
  readonly #modals = new Set<Window>();
  #isClosing = false;

  constructor(page: Page, options: BrowserWindowConstructorOptions) {
    super();
    this.webContents = page;
    this.options = options;
    this.#bounds = { x: 0, y: 0, width: 800, height: 600, ...definedBounds(options) };
    this.#placed = new Promise((resolve) => (this.#setPlaced = resolve));
    // A child doesn't outlive the window that it belongs to.
    options.parent?.once('closed', () => this.close());
    if (options.modal && options.parent) (options.parent as unknown as Window).#putBehind(this);
    page.once('did-finish-load', () => this.emit('ready-to-show'));
    // The browser's windows know of no order: one click would hide a dialog for good.
    page.on('focus', () => Array.from(this.#modals).at(-1)?.focus());
    this.on('newListener', (event) => event === 'close' && page.hold(true));
    this.on('removeListener', (event) => event === 'close' && page.hold(false));
    page.on('held', () => {
      let isPrevented = false;
      this.emit('close', { preventDefault: () => (isPrevented = true) });
      if (!isPrevented) this.close();
    });
  }

  /** Takes over what the browser has opened for it. */
  attach({ protocol, sessionId, target }: BrowserPage): void {
    const session = protocol.session(sessionId, (event) => this.#receive(event));
    this.#browser = protocol;
    this.#session = session;
    this.targetId = target.targetId;
    this.webContents.attach(protocol, session, target);
    if (this.#isClosing) {
      this.close();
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
    this.#isClosing = true;
    if (!this.#browser || !this.targetId) return;
    this.#browser.post('Target.closeTarget', { targetId: this.targetId });
    // The browser loses it while the page changes.
    setTimeout(() => this.close(), CLOSE_AGAIN_MS).unref();
  }

  destroy(): void {
    this.close();
    this.markClosed();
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

  /** The browser has closed the window, or has ended without ever opening it. */
  markClosed(): void {
    if (this.isDestroyed()) return;
    this.webContents.detach();
    this.emit('closed');
  }

  /** What the program doesn't say of its place is left to the page that opens it, or the system. */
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
    this.#setPlaced();
  }

  #setBounds(bounds: Devtools.Browser.Bounds): Promise<void> {
    return this.#withWindowId((session, windowId) =>
      session.send('Browser.setWindowBounds', { windowId, bounds }),
    );
  }

  /** The user moves and sizes the window too; the browser tells only of the latter. */
  #readBounds(): Promise<void> {
    return this.#withWindowId(async (session) => {
      const { bounds } = await session.send('Browser.getWindowForTarget');
      const { left = 0, top = 0, width = 0, height = 0, windowState } = bounds;
      this.#bounds = { x: left, y: top, width, height };
      this.#isMaximized = windowState === 'maximized';
      // The browser knows no smallest size, so a window that has become smaller grows back.
      const { minWidth = 0, minHeight = 0 } = this.options;
      if (windowState === 'normal' && (width < minWidth || height < minHeight)) {
        await this.#setBounds({
          width: Math.max(width, minWidth),
          height: Math.max(height, minHeight),
        });
      }
    });
  }

  /** Bounds are a matter of looks: a window that closes meanwhile has none. */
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

/** In the middle; a modal one hangs from the top, so that the page isn't hidden behind it. */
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
