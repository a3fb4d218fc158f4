import { join } from 'node:path';

import type { MessageRouter } from '../../bridge/router.ts';
import { COST_MODES, type CostMode, DEFAULT_COST_MODE, isCostMode } from './costModes.ts';
import { createSetting, persistInFile, registerSet, type Setting } from './setting.ts';

export type CostModeSettings = Setting<CostMode>;

const FORM = { member: 'mode', isValid: isCostMode };

export const createCostModeSettings = createSetting<CostMode>;

export async function createDefaultCostModeSettings(folder: string): Promise<CostModeSettings> {
  return await createCostModeSettings(persistInFile(join(folder, 'kelvo-cost-mode.json'), FORM));
}

/** The page is told the mode in force, so that it never applies the default itself. */
export function registerCostModeIpc(router: MessageRouter, settings: CostModeSettings): void {
  router.handle('cost-mode:get', () => ({ mode: settings.get() ?? DEFAULT_COST_MODE }));
  const error = `Invalid mode: must be one of ${COST_MODES.join(', ')}`;
  registerSet(router, 'cost-mode:set', FORM, error, settings);
}
