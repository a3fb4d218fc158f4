import type * as Electron from 'electron';

import type { GuardableRouter } from '../trust/senderGuard.ts';

/**
 * The part of the desktop shell that the program uses, in Electron's own types. Two shells give it:
 * Electron itself, and plain Node with a Chromium window.
 */
export interface DesktopShell {
  readonly app: ShellApp;
  /** The raw router; the start-up guards it before anybody registers on it. */
  readonly ipcMain: ShellRouter;
  /** The session of every window that names no partition of its own. */
  defaultSession(): ShellSession;
  /** A session by its partition's name; one that begins "persist:" outlives the process. */
  sessionOf(partition: string): ShellSession;
  createWindow(options: Electron.BrowserWindowConstructorOptions): ShellWindow;
  readonly dialog: ShellDialog;
  /** Opens a link in the user's own browser or mail program. */
  openExternal(url: string): Promise<void>;
  /** Shows the folder in the system's file manager. */
  openFolder(path: string): Promise<void>;
  /** Puts the text on the clipboard. */
  copyText(text: string): Promise<void>;
  /** Keeps the machine from going to sleep by itself until the result is called. */
  keepAwake(): () => void;
  readonly secretStorage: ShellSecretStorage;
  readonly screen: ShellScreen;
  readonly mediaAccess: ShellMediaAccess;
  /** Calls back each time the machine has woken from sleep. */
  onResume(listener: () => void): void;
  /** Registers the two request channels that switch system audio into display captures. */
  initAudioLoopback(): void;
  /** What downloads and installs new versions. */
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
  on(
    event: 'before-quit' | 'will-quit' | 'window-all-closed' | 'activate',
    listener: () => void,
  ): unknown;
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
  /** For the windows that are opened after it. */
  | 'setUserAgent'
> & {
  readonly cookies: {
    /** Those of the domain and what lies below it, also the ones that no page can read. */
    get(filter: { domain: string; name: string }): Promise<{ readonly value: string }[]>;
  };
};

export interface ShellWindow {
  readonly webContents: ShellPage;
  loadURL(url: string): Promise<void>;
  show(): void;
  focus(): void;
  close(): void;
  destroy(): void;
  isDestroyed(): boolean;
  minimize(): void;
  maximize(): void;
  unmaximize(): void;
  isMaximized(): boolean;
  getBounds(): Electron.Rectangle;
  /** Keeps the window out of screen captures. */
  setContentProtection(enable: boolean): void;
  on(event: 'closed' | 'ready-to-show', listener: () => void): unknown;
  once(event: 'closed' | 'ready-to-show', listener: () => void): unknown;
  off(event: 'closed' | 'ready-to-show', listener: () => void): unknown;
  /** The user closes the window, which stays when the listener prevents it. */
  on(event: 'close', listener: (event: ShellCloseEvent) => void): unknown;
  off(event: 'close', listener: (event: ShellCloseEvent) => void): unknown;
}

export interface ShellCloseEvent {
  preventDefault(): void;
}

/** A navigation that the page started or a server redirected, before it happens. */
export interface ShellNavigation {
  readonly url: string;
  /** Absent for a page's own navigation of its top frame. */
  readonly isMainFrame?: boolean;
  preventDefault(): void;
}

/** A navigation of any frame that has begun, whoever started it. */
export interface ShellStartedNavigation {
  readonly url: string;
  /** Absent counts as the top frame. */
  readonly isMainFrame?: boolean;
  /** A change of the fragment or of the page's history alone; absent counts as a new document. */
  readonly isSameDocument?: boolean;
}

export interface ShellPage {
  readonly id: number;
  getURL(): string;
  isDestroyed(): boolean;
  send(channel: string, ...args: unknown[]): void;
  /**
   * The expression's value in the page's own world. What a page may do only at a click, such as
   * opening a window, needs `userGesture`.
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
   * `did-navigate`: the top frame shows a new document, a reload included. `dom-ready`: it is read to its
   * end and its scripts have run, though pictures may be missing.
   */
  on(
    event: 'did-finish-load' | 'dom-ready' | 'did-navigate' | 'render-process-gone' | 'destroyed',
    listener: () => void,
  ): unknown;
  /** `errorCode` is the browser's own, -3 for a load that something else took the place of. */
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
  /** Attached to the window when one is given. Gives the index of the button chosen. */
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
  /** Whether the operating system's own secret store stands behind it. */
  isEncryptionAvailable(): boolean;
  encryptString(text: string): Buffer;
  decryptString(encrypted: Buffer): string;
}

export type ShellImage = Pick<
  Electron.NativeImage,
  'isEmpty' | 'getSize' | 'resize' | 'toJPEG' | 'toDataURL'
>;

export interface ShellCaptureSource {
  /** Begins "screen:" or "window:". */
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
  /** Asks the user; gives whether access was granted. */
  askForMicrophone(): Promise<boolean>;
}

export interface ShellUpdater {
  autoDownload: boolean;
  autoInstallOnAppQuit: boolean;
  /** What is found downloads at once where `autoDownload` says so; `downloadPromise` is its end. */
  checkForUpdates(): Promise<{ readonly downloadPromise?: Promise<unknown> | null } | null>;
  quitAndInstall(): void;
  onDownloaded(listener: (update: { version: string }) => void): void;
  onError(listener: (error: Error) => void): void;
  /** Where the updater's own messages go. */
  setLog(log: (message: string) => void): void;
}
