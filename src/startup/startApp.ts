import { followTimeZone } from '../shared/followTimeZone.ts';
import { CannotStart } from '../shell/cannotStart.ts';
import { applyCorpusRecordingPolicy, resolveBuildFlavour } from '../trust/recordingSwitches.ts';
import { openDesktopShell } from './openShell.ts';

/** Starts the desktop app. `programFolder` contains the built script and the pages next to it. */
export async function startApp(programFolder: string): Promise<void> {
  const shell = await openDesktopShell().catch((error: unknown) => {
    // Electron shows it in a separate window, where nobody reads the log.
    if (!(error instanceof CannotStart) || process.versions['electron']) throw error;
    console.error(error.message);
    process.exit(1);
  });
  if (!shell) {
    console.log('[KELVO Desktop] Kelvo is already running.');
    return;
  }
  followTimeZone();
  const flavour = resolveBuildFlavour({ appIsPackaged: shell.app.isPackaged });
  applyCorpusRecordingPolicy(process.env, flavour);
  // Some components read a recording switch when they are loaded, so they must not be imported earlier.
  const { composeApp } = await import('./composeApp.ts');
  composeApp({ shell, flavour, programFolder });
}
