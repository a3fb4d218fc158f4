import { resolveInferenceMode } from '../../core/providers/inferenceRouting.ts';
import { resolveLocalBaseUrl } from '../../core/providers/local/client.ts';
import { resolveProviderId } from '../../core/providers/providerSelection.ts';
import {
  type CostModeSettings,
  createDefaultCostModeSettings,
  registerCostModeIpc,
} from '../../data/secureStore/costModeSettings.ts';
import {
  createDefaultGlossarySettings,
  type GlossarySettings,
  registerGlossaryIpc,
} from '../../data/secureStore/glossarySettings.ts';
import { type InferenceMode, isInferenceMode } from '../../data/secureStore/inferenceModes.ts';
import {
  checkLocalHealth,
  createDefaultInferenceModeSettings,
  type InferenceModeSettings,
  registerInferenceModeIpc,
} from '../../data/secureStore/inferenceModeSettings.ts';
import {
  createDefaultProjectIdentitySettings,
  type ProjectIdentitySettings,
  registerProjectIdentityIpc,
} from '../../data/secureStore/projectIdentitySettings.ts';
import {
  createDefaultProviderSettings,
  type ProviderSettings,
  registerProviderIpc,
} from '../../data/secureStore/providerSettings.ts';
import {
  createDefaultScreenCaptureSettings,
  registerScreenCaptureIpc,
  type ScreenCaptureSettings,
} from '../../data/secureStore/screenCaptureSettings.ts';
import type { AppParts } from '../appParts.ts';

// One function for each small setting: read its file, serve its channels, say what is in force.

type Settings = Pick<AppParts, 'router' | 'userDataFolder'>;

export async function startProvider({
  router,
  userDataFolder,
}: Settings): Promise<ProviderSettings> {
  const settings = await createDefaultProviderSettings(userDataFolder);
  registerProviderIpc(router, settings);
  const persisted = settings.get();
  const note = persisted === null ? ' — default, nothing persisted' : '';
  const active = resolveProviderId(process.env, persisted);
  console.log(`[KELVO Desktop] Provider settings ready (active: ${active}${note})`);
  return settings;
}

export async function startGlossary({
  router,
  userDataFolder,
}: Settings): Promise<GlossarySettings> {
  const settings = await createDefaultGlossarySettings(userDataFolder);
  registerGlossaryIpc(router, settings);
  console.log(`[KELVO Desktop] Glossary ready (${settings.get().length} term(s))`);
  return settings;
}

export async function startScreenCaptureSetting({
  router,
  userDataFolder,
}: Settings): Promise<ScreenCaptureSettings> {
  const settings = await createDefaultScreenCaptureSettings(userDataFolder);
  registerScreenCaptureIpc(router, settings);
  console.log(`[KELVO Desktop] Screen-capture setting ready (enabled: ${settings.get()})`);
  return settings;
}

export async function startProjectIdentity({
  router,
  userDataFolder,
}: Settings): Promise<ProjectIdentitySettings> {
  const settings = await createDefaultProjectIdentitySettings(userDataFolder);
  registerProjectIdentityIpc(router, settings);
  const state = settings.get() ? 'set' : 'none — derived';
  console.log(`[KELVO Desktop] Project-identity setting ready (override: ${state})`);
  return settings;
}

export async function startCostMode({
  router,
  userDataFolder,
}: Settings): Promise<CostModeSettings> {
  const settings = await createDefaultCostModeSettings(userDataFolder);
  registerCostModeIpc(router, settings);
  console.log(
    `[KELVO Desktop] Cost mode ready (active: ${settings.get() ?? 'workhorse (default)'})`,
  );
  return settings;
}

export async function startInferenceMode({
  router,
  userDataFolder,
}: Settings): Promise<InferenceModeSettings> {
  const settings = await createDefaultInferenceModeSettings(userDataFolder);
  registerInferenceModeIpc(router, settings, {
    checkLocalHealth: () => checkLocalHealth(resolveLocalBaseUrl()),
  });
  const persisted = settings.get();
  const active = resolveInferenceMode(process.env, persisted);
  console.log(
    `[KELVO Desktop] Inference mode ready (active: ${active}${inferenceModeNote(persisted, active)})`,
  );
  return settings;
}

/** Why the mode in force is what it is: a choice that is ignored must not go unnoticed. */
function inferenceModeNote(persisted: InferenceMode | null, active: InferenceMode): string {
  if (persisted === null) return ' — default, nothing persisted';
  if (persisted === active) return ' — persisted';
  const forced = process.env['KELVO_INFERENCE_MODE'];
  const reason = isInferenceMode(forced)
    ? `KELVO_INFERENCE_MODE=${forced} wins`
    : 'local inference is OFF — set KELVO_ENABLE_LOCAL_INFERENCE=1 to honour it';
  return ` — persisted '${persisted}' IGNORED: ${reason}`;
}
