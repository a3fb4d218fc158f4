import { app, BrowserWindow } from 'electron';

/**
 * Whether no other copy of the program has the same data open: two would overwrite each other's settings
 * and keys. Starting one more shows the windows of the first.
 */
export function isOnlyCopy(): boolean {
  if (!app.requestSingleInstanceLock()) return false;
  app.on('second-instance', () => {
    for (const window of BrowserWindow.getAllWindows()) {
      if (window.isMinimized()) window.restore();
      window.focus();
    }
  });
  return true;
}
