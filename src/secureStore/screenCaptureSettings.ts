import type { MessageRouter } from '../bridge/router.ts';
import { asRecord } from '../shared/input.ts';
import { createSetting, persistInFile, type SettingPersistence } from './setting.ts';

/** Whether live surfacing may look at the shared screen; on until the engineer turns it off. */
export interface ScreenCaptureSettings {
  get(): boolean;
  set(enabled: boolean): Promise<void>;
}

export async function createScreenCaptureSettings(
  persistence: SettingPersistence<boolean>,
): Promise<ScreenCaptureSettings> {
  const setting = await createSetting(persistence);
  return { get: () => setting.get() ?? true, set: (enabled) => setting.set(enabled) };
}

export async function createDefaultScreenCaptureSettings(
  folder: string,
): Promise<ScreenCaptureSettings> {
  const path = { folder, file: 'kelvo-screencapture.json', member: 'enabled' };
  return await createScreenCaptureSettings(persistInFile(path, isBoolean));
}

export function registerScreenCaptureIpc(
  router: MessageRouter,
  settings: ScreenCaptureSettings,
): void {
  router.handle('screen-capture:get', () => ({ enabled: settings.get() }));
  router.handle('screen-capture:set', async (_event, input) => {
    const { enabled } = asRecord(input);
    if (!isBoolean(enabled)) {
      return { ok: false, error: 'Invalid payload: { enabled: boolean } required' };
    }
    await settings.set(enabled);
    return { ok: true };
  });
}

function isBoolean(value: unknown): value is boolean {
  return typeof value === 'boolean';
}
