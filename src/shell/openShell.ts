import type { DesktopShell } from './types.ts';
import { defaultUserDataFolder, openUserDataFolder } from './userDataFolder.ts';

/**
 * Electron where the program runs inside it; else plain Node with a Chromium window. None when a copy of
 * the program runs already: this one must end, and has written nothing yet.
 */
export async function openDesktopShell(): Promise<DesktopShell | undefined> {
  if (process.versions['electron']) {
    const { createElectronShell } = await import('./electron/electronShell.ts');
    const { isOnlyCopy } = await import('./electron/onlyCopy.ts');
    const shell = createElectronShell();
    if (isOnlyCopy()) return shell;
    shell.app.quit();
    return undefined;
  }
  const userDataFolder = defaultUserDataFolder(process.env);
  openUserDataFolder(userDataFolder);
  const { isOnlyCopy } = await import('./chromium/onlyCopy.ts');
  if (!isOnlyCopy(userDataFolder)) return undefined;
  const { createChromiumShell } = await import('./chromium/chromiumShell.ts');
  const shell = createChromiumShell();
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => shell.app.quit());
  return shell;
}
