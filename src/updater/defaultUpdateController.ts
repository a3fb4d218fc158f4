/*
 * Builds the update controller from the parts of the desktop shell: its updater, its message box
 * and a window for forced updates. No check runs until the caller starts the returned controller.
 */
import { type Env, envSwitch } from '../shared/env.ts';
import type { DesktopShell, ShellWindow } from '../shell/types.ts';
import { fetchAppPolicy } from './appPolicy.ts';
import { createBlockWindowPresenter } from './blockWindow.ts';
import { createUpdateController, type UpdateController } from './updateController.ts';

interface DefaultUpdateControllerOptions {
  readonly shell: DesktopShell;
  getWindow(): ShellWindow | undefined;
  isCaptureActive(): boolean;
  readonly webAppUrl: string;
  readonly log?: (message: string) => void;
}

/**
 * These are positions in the buttons array of the restart prompt, so they must change together
 * with its order.
 */
const RESTART_NOW = 0;
const LATER = 1;

/** Returns whether this run checks for updates at all. */
export function updatesEnabled(isPackaged: boolean, env: Env = process.env): boolean {
  return isPackaged || envSwitch(env, 'KELVO_UPDATER_DEV');
}

export async function createDefaultUpdateController(
  options: DefaultUpdateControllerOptions,
): Promise<UpdateController> {
  const { shell, getWindow, isCaptureActive, webAppUrl } = options;
  const log = options.log ?? ((message) => console.log(`[updater] ${message}`));
  const updater = await shell.updater();
  // The controller's view of the updater leaves out setLog, so the log is connected here.
  updater.setLog(log);
  const currentVersion = shell.app.getVersion();

  const controller = createUpdateController({
    updater,
    isCaptureActive,
    log,
    enabled: updatesEnabled(shell.app.isPackaged),
    async promptRestart(version) {
      // Dismissing the box gives cancelId, so it counts as Later and the controller won't ask
      // again about this version.
      const { response } = await shell.dialog.showMessageBox(getWindow(), {
        type: 'info',
        title: 'Update ready',
        message: `KELVO ${version} is ready to install.`,
        detail:
          'Restarting takes a few seconds. If you choose Later, the update installs automatically the next time you quit KELVO.',
        buttons: ['Restart now', 'Later'],
        defaultId: LATER,
        cancelId: LATER,
      });
      return response === RESTART_NOW;
    },
    forced: {
      currentVersion,
      fetchPolicy: () => fetchAppPolicy(webAppUrl),
      showBlock: createBlockWindowPresenter({
        shell,
        getWindow,
        currentVersion,
        // Looks up the controller when the link is clicked. It isn't assigned yet while the
        // presenter is being created.
        onRestart: () => controller.installNow(),
      }),
    },
  });
  return controller;
}
