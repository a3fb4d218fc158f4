import {
  COST_MODES,
  type CostMode,
  DEFAULT_COST_MODE,
  isCostMode,
} from '../agent/surfacing/costModes.ts';
import type { MessageRouter } from '../bridge/router.ts';
import { asRecord } from '../shared/input.ts';
import { createSetting, persistInFile, type Setting } from './setting.ts';

export type CostModeSettings = Setting<CostMode>;

export const createCostModeSettings = createSetting<CostMode>;

export async function createDefaultCostModeSettings(folder: string): Promise<CostModeSettings> {
  return await createCostModeSettings(
    persistInFile({ folder, file: 'kelvo-cost-mode.json', member: 'mode' }, isCostMode),
  );
}

/** The page is told the mode in force, so that it never applies the default itself. */
export function registerCostModeIpc(router: MessageRouter, settings: CostModeSettings): void {
  router.handle('cost-mode:get', () => ({ mode: settings.get() ?? DEFAULT_COST_MODE }));
  router.handle('cost-mode:set', async (_event, input) => {
    const { mode } = asRecord(input);
    if (!isCostMode(mode)) {
      return { ok: false, error: `Invalid mode: must be one of ${COST_MODES.join(', ')}` };
    }
    await settings.set(mode);
    return { ok: true };
  });
}
