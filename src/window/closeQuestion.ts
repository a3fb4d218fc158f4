import type { DesktopShell, ShellCloseEvent, ShellWindow } from '../shell/types.ts';

const STOP_AND_CLOSE = 0;
const CANCEL = 1;

/**
 * Asks before the user closes the main window during a meeting, because that would end its recording.
 * Quitting asks nothing, and updates never restart during a meeting. Returns the function to call when
 * a recording starts or ends.
 */
export function createCloseQuestion(
  shell: {
    readonly app: Pick<DesktopShell['app'], 'on'>;
    readonly dialog: Pick<DesktopShell['dialog'], 'showMessageBox'>;
  },
  mainWindow: () => ShellWindow | undefined,
): (isRecording: boolean) => void {
  let held: ShellWindow | undefined;
  let isAsking = false;

  async function ask(window: ShellWindow): Promise<void> {
    if (isAsking) return;
    isAsking = true;
    try {
      const { response } = await shell.dialog.showMessageBox(window, {
        type: 'question',
        message: 'Kelvo is recording a meeting.',
        detail: 'Closing the window ends the recording. What was said until now is kept.',
        buttons: ['Stop and close', 'Cancel'],
        defaultId: CANCEL,
        cancelId: CANCEL,
      });
      if (response === STOP_AND_CLOSE) window.destroy();
    } catch {
      // If the question can't be shown, the window has to close anyway.
      window.destroy();
    } finally {
      isAsking = false;
    }
  }

  const onClose = (event: ShellCloseEvent): void => {
    event.preventDefault();
    if (held) void ask(held);
  };
  const release = (): void => {
    held?.off('close', onClose);
    held = undefined;
  };
  shell.app.on('before-quit', release);
  return (isRecording) => {
    release();
    if (!isRecording) return;
    held = mainWindow();
    held?.on('close', onClose);
  };
}
