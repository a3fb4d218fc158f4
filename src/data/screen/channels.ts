/*
 * Connects requests from the page to the screen reader and the capture. Requests to list or
 * photograph the screen go to the reader, while starting, stopping and the screen-change question
 * go to the capture, which holds the state. Request fields are checked here, since they can have
 * any shape.
 */
import type { MessageRouter } from '../../bridge/router.ts';
import { asRecord, textField, userIdOf } from '../../shared/input.ts';
import type { ShellMediaAccess } from '../../shell/types.ts';
import type { ScreenCapture } from './screenCapture.ts';
import type { ScreenReader } from './screenReader.ts';
import { SCREEN_RECORDING_PANE } from './screenRecordingPane.ts';

interface CaptureChannelsOptions {
  readonly capture: ScreenCapture;
  readonly reader: ScreenReader;
  readonly mediaAccess: Pick<ShellMediaAccess, 'getStatus'>;
  openExternal(url: string): Promise<void>;
  readonly isTestMode: boolean;
  readonly platform?: string;
}

export function registerCaptureChannels(
  router: MessageRouter,
  options: CaptureChannelsOptions,
): void {
  const { capture, reader, mediaAccess, isTestMode, platform = process.platform } = options;

  router.handle('get-sources', () => reader.listSources());
  router.handle('get-screen-recording-access', () => {
    // The permission is looked up on macOS alone, so elsewhere, and in tests, the answer is a
    // plain "granted".
    if (isTestMode || platform !== 'darwin') return 'granted';
    try {
      return mediaAccess.getStatus('screen');
    } catch {
      // A failed lookup becomes an answer, so the page's request isn't rejected.
      return 'unknown';
    }
  });
  router.handle('open-screen-recording-settings', async () => {
    if (platform === 'darwin') await options.openExternal(SCREEN_RECORDING_PANE);
  });
  router.handle('capture-screenshot', (_event, sourceId) =>
    typeof sourceId === 'string' ? reader.captureScreenshot(sourceId) : null,
  );
  router.handle('capture-current-screen', () => reader.captureCurrentScreen());

  router.handle('screen-capture:active', (_event, request) => {
    // Anything but the boolean `true`, including a missing request, ends the capture.
    capture.setActive({
      active: asRecord(request)['active'] === true,
      userId: userIdOf(request),
      sourceId: textField(request, 'sourceId'),
    });
    return { ok: true };
  });
  router.handle('screen-change:enabled', () => ({ enabled: capture.screenChangeEnabled }));
  router.handle('screen-change:should-fire', () => capture.screenChangeShouldFire());
}
