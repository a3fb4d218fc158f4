import { resolveInferenceMode } from '../../core/providers/inferenceRouting.ts';
import { resolveLocalBaseUrl } from '../../core/providers/local/client.ts';
import { resolveProviderId } from '../../core/providers/providerSelection.ts';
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
import { plainSetting, type SettingOf } from '../../data/secureStore/plainSettings.ts';
import {
  createDefaultProviderSettings,
  type ProviderSettings,
  registerProviderIpc,
} from '../../data/secureStore/providerSettings.ts';
import type { SettingEntry } from '../../data/secureStore/settingEntry.ts';
import { SETTINGS } from '../../data/secureStore/settings.ts';
import type { AppParts } from '../appParts.ts';
import { guarded } from '../guardedStep.ts';

type Settings = Pick<AppParts, 'router' | 'userDataFolder'>;

/** The settings that consist of a single value. If a setting couldn't be started, it is undefined. */
export type PlainSettings = {
  [Name in keyof typeof SETTINGS]: SettingOf<(typeof SETTINGS)[Name]> | undefined;
};

/** Reads each setting's file, registers its channels and logs its value. */
export async function startPlainSettings({
  router,
  userDataFolder,
}: Settings): Promise<PlainSettings> {
  const started: Record<string, unknown> = {};
  for (const [name, entry] of Object.entries<SettingEntry>(SETTINGS)) {
    started[name] = await guarded<unknown>(`Failed to initialize ${entry.name} settings`, () =>
      plainSetting(entry).start(router, userDataFolder),
    );
  }
  return started as PlainSettings;
}

// Settings that are more than a value each have their own function.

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

/** Explains the active mode, so that an ignored choice doesn't go unnoticed. */
function inferenceModeNote(persisted: InferenceMode | null, active: InferenceMode): string {
  if (persisted === null) return ' — default, nothing persisted';
  if (persisted === active) return ' — persisted';
  const forced = process.env['KELVO_INFERENCE_MODE'];
  const reason = isInferenceMode(forced)
    ? `KELVO_INFERENCE_MODE=${forced} wins`
    : 'local inference is OFF — set KELVO_ENABLE_LOCAL_INFERENCE=1 to honour it';
  return ` — persisted '${persisted}' IGNORED: ${reason}`;
}
