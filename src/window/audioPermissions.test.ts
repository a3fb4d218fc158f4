/*
 * Runs the permission request on a simulated macOS and records each prompt, box and opened address
 * in order. Every case is then repeated in test mode, which must grant access without touching the
 * shell.
 */
import { expect, test, vi } from 'vitest';

import { requestAudioPermissions } from './audioPermissions.ts';

// Each row gives the system's status, the user's answer about the microphone, which is also the
// expected result, and the expected steps.
test.each([
  ['has everything', { microphone: 'granted', screen: 'granted' }, true, []],
  ['grants the microphone', { microphone: 'not-determined', screen: 'granted' }, true, ['ask']],
  [
    'refuses the microphone',
    { microphone: 'denied', screen: 'denied' },
    false,
    ['ask', 'Microphone Access Required'],
  ],
  [
    'has to allow recording of the screen',
    { microphone: 'granted', screen: 'denied' },
    true,
    ['Screen Recording Permission Required', 'x-apple.systempreferences'],
  ],
])('on macOS, a user who %s', async (_who, status, isGranted, expected) => {
  const happened: string[] = [];
  const shell = {
    mediaAccess: {
      getStatus: (medium: 'microphone' | 'screen') => status[medium],
      askForMicrophone: async () => {
        happened.push('ask');
        return isGranted;
      },
    },
    dialog: {
      showErrorBox: (title: string) => void happened.push(title),
      showMessageBox: async (_window: unknown, { title = '' }: { title?: string }) => {
        happened.push(title);
        // Button 0 opens the system settings.
        return { response: 0 };
      },
      showOpenDialog: vi.fn(),
    },
    openExternal: async (url: string) => void happened.push(url.split(':')[0]!),
  };
  const platform = 'darwin';
  expect(await requestAudioPermissions(shell, { isTestMode: false, platform })).toBe(isGranted);
  // The reminder about screen recording isn't awaited by the request, so its steps may still be
  // arriving.
  await vi.waitFor(() => expect(happened).toEqual(expected));
  happened.length = 0;
  expect(await requestAudioPermissions(shell, { isTestMode: true, platform })).toBe(true);
  expect(happened).toEqual([]);
});
