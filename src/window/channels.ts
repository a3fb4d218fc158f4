/*
 * Connects three window messages to the main window, which is looked up for each message, so one
 * that arrives without a window does nothing.
 */
import type { MessageRouter } from '../bridge/router.ts';
import type { ShellWindow } from '../shell/types.ts';

export function registerWindowControls(
  router: MessageRouter,
  mainWindow: () => ShellWindow | undefined,
): void {
  router.handle('window-minimize', () => mainWindow()?.minimize());
  router.handle('window-maximize', () => {
    const window = mainWindow();
    if (window?.isMaximized()) window.unmaximize();
    else window?.maximize();
  });
  router.handle('window-close', () => mainWindow()?.close());
}
