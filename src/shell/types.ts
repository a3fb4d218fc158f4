import type * as Electron from 'electron';

import type { GuardableRouter } from '../trust/senderGuard.ts';

/**
 * The part of the desktop shell that the program uses, in Electron's own types. There are two
 * implementations: Electron itself, and plain Node with a Chromium window.
 */
export interface DesktopShell {
  readonly app: ShellApp;
  /** The raw router. The start-up guards it before anything registers on it. */
  readonly ipcMain: ShellRouter;
  /** Returns the session of all windows that don't name a partition. */
  defaultSession(): ShellSession;
  /**
   * Returns the session with this partition name. If the name starts with "persist:", the session
   * survives the process.
   */
  sessionOf(partition: string): ShellSession;
  createWindow(options: Electron.BrowserWindowConstructorOptions): ShellWindow;
  /**
   * While a window is held, nobody can reload its page or leave it, and the window emits `close` before
   * the user closes it.
   */
  holdWindow(window: ShellWindow, isHeld: boolean): void;
  readonly dialog: ShellDialog;
  /**
   * Opens a link in the user's own browser or mail program. Rejects if nothing opens it. This may only be
   * known after a while, so nobody should wait for it.
   */
  openExternal(url: string): Promise<void>;
  /** Shows the folder in the system's file manager. */
  openFolder(path: string): Promise<void>;
  /** Copies the text to the clipboard. */
  copyText(text: string): Promise<void>;
  /** Keeps the machine from going to sleep until the returned function is called. */
  keepAwake(): () => void;
  readonly secretStorage: ShellSecretStorage;
  readonly screen: ShellScreen;
  readonly mediaAccess: ShellMediaAccess;
  /** Calls back each time the machine has woken up. */
  onResume(listener: () => void): void;
  /** Registers the two request channels that add system audio to display captures. */
  initAudioLoopback(): void;
  /** Returns what downloads and installs new versions. */
  updater(): Promise<ShellUpdater>;
}

export interface ShellApp {
  readonly isPackaged: boolean;
  getVersion(): string;
  getAppPath(): string;
  getPath(name: 'home' | 'userData' | 'temp' | 'documents'): string;
  setPath(name: 'userData', path: string): void;
  whenReady(): Promise<void>;
  quit(): void;
  on(event: 'window-all-closed' | 'activate', listener: () => void): unknown;
  /** There is no event if nothing can hold up the end, for example after a signal. */
  on(event: 'before-quit', listener: (event?: ShellQuitEvent) => void): unknown;
  /** All windows are closed. The program keeps running if the listener prevents its end. */
  on(event: 'will-quit', listener: (event: ShellCloseEvent) => void): unknown;
  readonly commandLine: { appendSwitch(name: string, value?: string): void };
  /** macOS only. */
  readonly dock?: { hide(): void } | undefined;
}

export type ShellRouter = GuardableRouter & Pick<Electron.IpcMain, 'removeAllListeners'>;

export type ShellSession = Pick<
  Electron.Session,
  | 'setPermissionRequestHandler'
  | 'setPermissionCheckHandler'
  | 'clearStorageData'
  | 'clearCache'
  /** Applies to windows that are opened afterwards. */
  | 'setUserAgent'
> & {
  readonly cookies: {
    /** Returns the cookies of the domain and its subdomains, including those that no page can read. */
    get(filter: { domain: string; name: string }): Promise<{ readonly value: string }[]>;
  };
};

export interface ShellWindow {
  readonly webContents: ShellPage;
  loadURL(url: string): Promise<void>;
  show(): void;
  focus(): void;
  /** The same as if the user closes it: a `close` listener may prevent that. */
  close(): void;
  destroy(): void;
  isDestroyed(): boolean;
  minimize(): void;
  maximize(): void;
  unmaximize(): void;
  isMaximized(): boolean;
  getBounds(): Electron.Rectangle;
  /** Hides the window from screen captures. */
  setContentProtection(enable: boolean): void;
  on(event: 'closed' | 'ready-to-show', listener: () => void): unknown;
  /** `reason` says why the window couldn't be opened. */
  on(event: 'closed', listener: (reason?: Error) => void): unknown;
  once(event: 'closed' | 'ready-to-show', listener: () => void): unknown;
  off(event: 'closed' | 'ready-to-show', listener: () => void): unknown;
  /** The user closes the window. It stays open if the listener prevents that. */
  on(event: 'close', listener: (event: ShellCloseEvent) => void): unknown;
  off(event: 'close', listener: (event: ShellCloseEvent) => void): unknown;
  /** The page of a held window hasn't reacted for a while. */
  on(event: 'unresponsive', listener: () => void): unknown;
  off(event: 'unresponsive', listener: () => void): unknown;
}

export interface ShellCloseEvent {
  preventDefault(): void;
}

export interface ShellQuitEvent extends ShellCloseEvent {
  readonly defaultPrevented: boolean;
}

/** A navigation that the page started or a server redirected, before it happens. */
export interface ShellNavigation {
  readonly url: string;
  /** Missing if the page itself navigates its top frame. */
  readonly isMainFrame?: boolean;
  preventDefault(): void;
}

/** A navigation in any frame that has begun, whether or not the page started it. */
export interface ShellStartedNavigation {
  readonly url: string;
  /** If missing, it is the top frame. */
  readonly isMainFrame?: boolean;
  /** Whether only the fragment or the page's history changes. If missing, it is a new document. */
  readonly isSameDocument?: boolean;
}

export interface ShellPage {
  readonly id: number;
  getURL(): string;
  isDestroyed(): boolean;
  send(channel: string, ...args: unknown[]): void;
  /**
   * Returns the expression's value in the page's own world. Anything that a page may do only after a
   * click, such as opening a window, needs `userGesture`.
   */
  executeJavaScript(code: string, userGesture?: boolean): Promise<unknown>;
  openDevTools(): void;
  setWindowOpenHandler(
    handler: (details: { readonly url: string }) => { action: 'allow' | 'deny' },
  ): void;
  on(event: 'will-navigate' | 'will-redirect', listener: (event: ShellNavigation) => void): unknown;
  on(
    event: 'did-start-navigation',
    listener: (navigation: ShellStartedNavigation) => void,
  ): unknown;
  off(
    event: 'did-start-navigation',
    listener: (navigation: ShellStartedNavigation) => void,
  ): unknown;
  on(event: 'did-create-window', listener: (window: ShellWindow) => void): unknown;
  /**
   * `did-navigate`: the top frame shows a new document, or the same one after a reload. `dom-ready`: it
   * has been parsed and its scripts have run, though images may be missing.
   */
  on(
    event: 'did-finish-load' | 'dom-ready' | 'did-navigate' | 'render-process-gone' | 'destroyed',
    listener: () => void,
  ): unknown;
  /** `errorCode` is the browser's own. It is -3 if another load replaced this one. */
  on(
    event: 'did-fail-load',
    listener: (
      event: unknown,
      errorCode: number,
      errorDescription: string,
      url: string,
      isMainFrame: boolean,
    ) => void,
  ): unknown;
  on(event: 'console-message', listener: (message: ShellConsoleMessage) => void): unknown;
}

export interface ShellConsoleMessage {
  readonly level: 'debug' | 'info' | 'warning' | 'error';
  readonly message: string;
  readonly lineNumber: number;
  readonly sourceId: string;
}

export interface ShellDialog {
  /** Attached to the window if there is one. Returns the index of the chosen button. */
  showMessageBox(
    window: ShellWindow | undefined,
    options: Electron.MessageBoxOptions,
  ): Promise<{ response: number }>;
  showErrorBox(title: string, content: string): void;
  showOpenDialog(
    window: ShellWindow | undefined,
    options: Electron.OpenDialogOptions,
  ): Promise<{ canceled: boolean; filePaths: string[] }>;
}

export interface ShellSecretStorage {
  /** Returns whether this uses the operating system's own secret store. */
  isEncryptionAvailable(): boolean;
  encryptString(text: string): Buffer;
  decryptString(encrypted: Buffer): string;
}

export type ShellImage = Pick<
  Electron.NativeImage,
  'isEmpty' | 'getSize' | 'resize' | 'toJPEG' | 'toDataURL'
>;

export interface ShellCaptureSource {
  /** Starts with "screen:" or "window:". */
  readonly id: string;
  readonly name: string;
  readonly thumbnail: ShellImage;
}

export interface ShellDisplay {
  readonly size: { readonly width: number; readonly height: number };
  readonly scaleFactor: number;
  readonly workArea: Electron.Rectangle;
}

export interface ShellScreen {
  getSources(options: {
    types: ('screen' | 'window')[];
    thumbnailSize: { width: number; height: number };
  }): Promise<ShellCaptureSource[]>;
  getAllDisplays(): ShellDisplay[];
  getPrimaryDisplay(): ShellDisplay;
}

export interface ShellMediaAccess {
  getStatus(medium: 'microphone' | 'screen'): string;
  /** Asks the user, and returns whether access was granted. */
  askForMicrophone(): Promise<boolean>;
}

export interface ShellUpdater {
  autoDownload: boolean;
  autoInstallOnAppQuit: boolean;
  /**
   * If `autoDownload` is set, a new version is downloaded immediately; `downloadPromise` resolves when
   * that is done.
   */
  checkForUpdates(): Promise<{ readonly downloadPromise?: Promise<unknown> | null } | null>;
  quitAndInstall(): void;
  onDownloaded(listener: (update: { version: string }) => void): void;
  onError(listener: (error: Error) => void): void;
  /** Sets where the updater's own messages are sent. */
  setLog(log: (message: string) => void): void;
}
