import { errorText } from '../shared/errors.ts';
import { surviveFullLog } from '../shared/surviveFullLog.ts';
import type { DesktopShell } from '../shell/types.ts';
import { defaultUserDataFolder, openUserDataFolder } from '../shell/userDataFolder.ts';

/**
 * Returns Electron if the program runs inside it, otherwise plain Node with a Chromium window. Resolves
 * to undefined if a copy of the program is already running. This one must then end, and has written
 * nothing yet.
 */
export async function openDesktopShell(): Promise<DesktopShell | undefined> {
  surviveFullLog();
  if (process.versions['electron']) {
    const { createElectronShell } = await import('../shell/electron/electronShell.ts');
    const { acquireInstanceLock } = await import('../shell/electron/instanceLock.ts');
    const shell = createElectronShell();
    if (acquireInstanceLock()) return shell;
    shell.app.quit();
    return undefined;
  }
  const userDataFolder = defaultUserDataFolder(process.env);
  openUserDataFolder(userDataFolder);
  const { acquireInstanceLock } = await import('../shell/chromium/instanceLock.ts');
  if (!acquireInstanceLock(userDataFolder)) return undefined;
  const { createChromiumShell } = await import('../shell/chromium/chromiumShell.ts');
  const shell = createChromiumShell();
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => shell.app.quit());
  // As under Electron. Otherwise a single write that fails on a full disk could end a meeting.
  process.on('unhandledRejection', (error) => {
    console.error('[KELVO Desktop] Unhandled error:', errorText(error));
  });
  return shell;
}
