import type { DesktopShell } from './types.ts';

/** Electron where the program runs inside it; else plain Node with a Chromium window. */
export async function openDesktopShell(): Promise<DesktopShell> {
  if (process.versions['electron']) {
    const { createElectronShell } = await import('./electron/electronShell.ts');
    return createElectronShell();
  }
  const { createChromiumShell } = await import('./chromium/chromiumShell.ts');
  const shell = createChromiumShell();
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => shell.app.quit());
  return shell;
}
