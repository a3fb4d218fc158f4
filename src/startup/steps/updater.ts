import {
  createDefaultUpdateController,
  updatesEnabled,
} from '../../updater/defaultUpdateController.ts';
import type { AppParts } from '../appParts.ts';

export async function startUpdater(app: AppParts): Promise<void> {
  const { shell, capture, mainWindow, runtime, stops, late } = app;
  const controller = await createDefaultUpdateController({
    shell,
    getWindow: mainWindow.current,
    // A restart would end a coding run as well.
    isCaptureActive: () => capture.isActive() || (late.codingAgent?.isActive() ?? false),
    webAppUrl: runtime.webAppUrl,
  });
  stops.set('updateChecks', controller.start());
  late.offerUpdate = controller.onCaptureEnded;
  const state = updatesEnabled(shell.app.isPackaged) ? 'armed' : 'inert (unpackaged)';
  console.log(`[KELVO Desktop] Auto-update ${state}`);
}
