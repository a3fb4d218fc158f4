import { SCREEN_RECORDING_PANE } from '../data/screen/screenRecordingPane.ts';
import type { DesktopShell } from '../shell/types.ts';

/**
 * Asks macOS for the permissions that a capture needs. Returns false only if the microphone was
 * refused. The system can't ask for permission to record the screen, so the user is directed to its
 * settings.
 */
export async function requestAudioPermissions(
  shell: Pick<DesktopShell, 'dialog' | 'mediaAccess' | 'openExternal'>,
  { isTestMode, platform = process.platform }: { isTestMode: boolean; platform?: string },
): Promise<boolean> {
  const { dialog, mediaAccess } = shell;
  if (isTestMode || platform !== 'darwin') return true;
  if (
    mediaAccess.getStatus('microphone') !== 'granted' &&
    !(await mediaAccess.askForMicrophone())
  ) {
    dialog.showErrorBox(
      'Microphone Access Required',
      'KELVO Desktop needs microphone access to capture audio. Please grant permission in System Preferences > Security & Privacy > Privacy > Microphone.',
    );
    return false;
  }
  if (mediaAccess.getStatus('screen') !== 'granted') {
    void remindOfScreenRecording(shell).catch(() => undefined);
  }
  return true;
}

async function remindOfScreenRecording({
  dialog,
  openExternal,
}: Pick<DesktopShell, 'dialog' | 'openExternal'>): Promise<void> {
  const { response } = await dialog.showMessageBox(undefined, {
    type: 'info',
    title: 'Screen Recording Permission Required',
    message: 'KELVO Desktop needs screen recording permission to capture system audio.',
    detail:
      'Please go to System Preferences > Security & Privacy > Privacy > Screen Recording and enable KELVO Desktop.',
    buttons: ['Open System Preferences', 'Later'],
  });
  if (response === 0) await openExternal(SCREEN_RECORDING_PANE);
}
