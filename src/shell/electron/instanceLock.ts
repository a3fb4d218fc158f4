import { app, BrowserWindow } from 'electron';

/**
 * Returns whether no other copy of the program has the same data open, because two would overwrite each
 * other's settings and keys. If the user starts another copy, the windows of the first one are shown.
 */
export function acquireInstanceLock(): boolean {
  if (!app.requestSingleInstanceLock()) return false;
  app.on('second-instance', () => {
    for (const window of BrowserWindow.getAllWindows()) {
      if (window.isMinimized()) window.restore();
      window.focus();
    }
  });
  return true;
}
