import { join } from 'node:path';

import type { MessageRouter } from '../../bridge/router.ts';
import { createSetting, persistInFile, registerSet, type SettingPersistence } from './setting.ts';

/** Whether live surfacing may look at the shared screen; on until the engineer turns it off. */
export interface ScreenCaptureSettings {
  get(): boolean;
  set(enabled: boolean): Promise<void>;
}

const FORM = {
  member: 'enabled',
  isValid: (value: unknown): value is boolean => typeof value === 'boolean',
};

export async function createScreenCaptureSettings(
  persistence: SettingPersistence<boolean>,
): Promise<ScreenCaptureSettings> {
  const setting = await createSetting(persistence);
  return { get: () => setting.get() ?? true, set: (enabled) => setting.set(enabled) };
}

export async function createDefaultScreenCaptureSettings(
  folder: string,
): Promise<ScreenCaptureSettings> {
  return await createScreenCaptureSettings(
    persistInFile(join(folder, 'kelvo-screencapture.json'), FORM),
  );
}

export function registerScreenCaptureIpc(
  router: MessageRouter,
  settings: ScreenCaptureSettings,
): void {
  router.handle('screen-capture:get', () => ({ enabled: settings.get() }));
  const error = 'Invalid payload: { enabled: boolean } required';
  registerSet(router, 'screen-capture:set', FORM, error, settings);
}
