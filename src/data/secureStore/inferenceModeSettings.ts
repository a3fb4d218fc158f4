import { join } from 'node:path';

import type { MessageRouter } from '../../bridge/router.ts';
import type { Env } from '../../shared/env.ts';
import { INFERENCE_MODES, type InferenceMode, localInferenceEnabled } from './inferenceModes.ts';
import { createSetting, persistInFile, registerSet, type Setting } from './setting.ts';
import { oneOf } from './settingEntry.ts';

/** The mode that the engineer chose, whether or not it applies now. */
export type InferenceModeSettings = Setting<InferenceMode>;

const FORM = oneOf('mode', INFERENCE_MODES);

export const createInferenceModeSettings = createSetting<InferenceMode>;

export async function createDefaultInferenceModeSettings(
  folder: string,
  env: Env = process.env,
): Promise<InferenceModeSettings> {
  // The damaged choice may have kept everything that is said on this machine.
  const ifUnreadable = localInferenceEnabled(env) ? 'local' : undefined;
  return await createInferenceModeSettings(
    persistInFile(join(folder, 'kelvo-inference-mode.json'), FORM, { ifUnreadable }),
  );
}

/** `checkLocalHealth` returns whether the local model server responds. */
export function registerInferenceModeIpc(
  router: MessageRouter,
  settings: InferenceModeSettings,
  options: { checkLocalHealth?: () => Promise<boolean> } = {},
): void {
  router.handle('inference-mode:get', () => ({
    mode: settings.get(),
    localEnabled: localInferenceEnabled(),
  }));
  registerSet(router, 'inference-mode:set', FORM, settings);
  router.handle('inference-mode:health', async () => {
    try {
      return { ok: (await options.checkLocalHealth?.()) ?? false };
    } catch {
      return { ok: false };
    }
  });
}

/** Asks the local model server's health route, which is next to its versioned API. Never fails. */
export async function checkLocalHealth(baseUrl: string, timeoutMs = 1500): Promise<boolean> {
  try {
    const reply = await fetch(`${baseUrl.replace(/\/v1\/?$/, '')}/health`, {
      signal: AbortSignal.timeout(timeoutMs),
    });
    // The status is enough.
    reply.body?.cancel().catch(() => undefined);
    return reply.ok;
  } catch {
    return false;
  }
}
