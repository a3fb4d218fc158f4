import type { DesktopShell, ShellCloseEvent, ShellQuitEvent, ShellWindow } from '../shell/types.ts';
import type { MainWindow } from './mainWindow.ts';

const CLOSE = 0;
const CANCEL = 1;
/** How long a page may take to end its recording before the window closes. */
const ENDING_MS = 5000;

const WHILE_RECORDING = {
  message: 'Kelvo is recording a meeting.',
  detail: 'Closing the window ends the recording. What was said until now is kept.',
  buttons: ['Stop and close', 'Cancel'],
};
const WHILE_WORKING = {
  message: 'Kelvo’s coding agent is still at work.',
  detail: 'Quitting Kelvo stops it. What it has done is kept, and you can resume it later.',
  buttons: ['Stop and quit', 'Cancel'],
};
const WHILE_HANGING = {
  message: 'Kelvo’s window isn’t responding.',
  detail: 'You can wait, or close it. What was said until now is kept.',
  buttons: ['Close the window', 'Wait'],
};

/** What is needed to ask before something ends. */
type Asking = {
  readonly app: Pick<DesktopShell['app'], 'on' | 'quit'>;
  readonly dialog: Pick<DesktopShell['dialog'], 'showMessageBox'>;
};

/**
 * Keeps the main window's page while it is recording a meeting, and asks before the user closes the
 * window or quits. Returns the function to call when a recording starts or ends.
 */
export function createCloseQuestion(
  shell: Pick<DesktopShell, 'holdWindow'> & Asking,
  mainWindow: () => ShellWindow | undefined,
): (isRecording: boolean) => void {
  let held: ShellWindow | undefined;
  let isAsking = false;
  /** The user wants to quit, which also closes the other windows. */
  let isQuitting = false;

  async function ask(window: ShellWindow, question: typeof WHILE_RECORDING): Promise<void> {
    if (isAsking) return;
    isAsking = true;
    try {
      const { response } = await showQuestion(shell, window, question);
      if (response !== CLOSE) return;
      if (isQuitting) window.on('closed', () => shell.app.quit());
      endAndClose(window);
    } catch {
      // If the question can't be shown, a window that the user closes has to close anyway.
      if (question === WHILE_RECORDING) endAndClose(window);
    } finally {
      isAsking = false;
      isQuitting = false;
    }
  }

  const onClose = (event: ShellCloseEvent): void => {
    event.preventDefault();
    if (!held) return;
    // While a window is minimised, a Mac hides its questions too.
    held.show();
    void ask(held, WHILE_RECORDING);
  };
  const onHang = (): void => {
    if (held) void ask(held, WHILE_HANGING);
  };
  const release = (): void => {
    if (!held) return;
    held.off('close', onClose);
    held.off('unresponsive', onHang);
    shell.holdWindow(held, false);
    held = undefined;
  };
  shell.app.on('before-quit', (event?: ShellQuitEvent) => {
    if (event && held && !held.isDestroyed()) {
      isQuitting = true;
      onClose(event);
    } else {
      release();
    }
  });
  return (isRecording) => {
    release();
    if (!isRecording) return;
    held = mainWindow();
    if (!held) return;
    held.on('close', onClose);
    held.on('unresponsive', onHang);
    shell.holdWindow(held, true);
  };
}

/**
 * Asks before the program ends while the coding agent is at work, which needs no window. Returns the function to
 * call when the last window has closed. If the agent shall go on, the main window opens again.
 */
export function createQuitQuestion(
  shell: Asking,
  mainWindow: Pick<MainWindow, 'current' | 'open'>,
  isWorking: () => boolean,
): () => void {
  let isAsking = false;
  let isSure = false;

  async function mayStop(): Promise<boolean> {
    const window = mainWindow.current();
    // While it is minimised, a Mac hides its questions too.
    window?.show();
    const { response } = await showQuestion(shell, window, WHILE_WORKING);
    return response === CLOSE;
  }

  async function quit(): Promise<void> {
    // The question's own window may be the last one.
    if (isAsking) return;
    isAsking = true;
    // If the question can't be shown, the program has to end anyway.
    isSure = !isWorking() || (await mayStop().catch(() => true));
    isAsking = false;
    if (isSure) shell.app.quit();
    else if (!mainWindow.current()) mainWindow.open();
  }

  shell.app.on('before-quit', (event?: ShellQuitEvent) => {
    if (!event || event.defaultPrevented || isSure || !isWorking()) return;
    event.preventDefault();
    void quit();
  });
  return () => void quit();
}

const showQuestion = (
  shell: Asking,
  window: ShellWindow | undefined,
  question: typeof WHILE_RECORDING,
) =>
  shell.dialog.showMessageBox(window, {
    type: 'question',
    ...question,
    defaultId: CANCEL,
    cancelId: CANCEL,
  });

/** The page closes its window itself once it has ended the recording. */
function endAndClose(window: ShellWindow): void {
  if (window.isDestroyed()) return;
  window.webContents.send('window-closing');
  setTimeout(() => {
    if (!window.isDestroyed()) window.destroy();
  }, ENDING_MS);
}
