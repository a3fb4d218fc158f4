import { join } from 'node:path';

import type { RequestChannel } from '../../bridge/contract.ts';
import type { MessageRouter } from '../../bridge/router.ts';
import {
  createSetting,
  persistInFile,
  registerSet,
  type SetChannel,
  type Setting,
  type SettingPersistence,
} from './setting.ts';
import type { SettingEntry } from './settingEntry.ts';
import { SETTINGS } from './settings.ts';

/** The setting that an entry describes. */
export type SettingOf<Entry> =
  Entry extends SettingEntry<string, string, infer Value, infer Unset>
    ? Setting<Value, Unset>
    : never;

/** Returns the functions that follow from an entry. */
export function plainSetting<Value, Unset>(entry: SettingEntry<string, string, Value, Unset>) {
  const {
    name,
    file,
    form,
    unset = entry.default as unknown as Unset,
    ifUnreadable,
    normalise,
  } = entry;
  const create = (persistence: SettingPersistence<Value>): Promise<Setting<Value, Unset>> =>
    createSetting(persistence, unset, normalise);
  const createDefault = (folder: string) =>
    create(persistInFile(join(folder, file), form, { ifUnreadable }));
  const register = (router: MessageRouter, settings: Setting<Value, Unset>): void => {
    // The types of the channels are derived from the entry.
    const reply = () => ({ [form.member]: settings.get() ?? entry.default }) as never;
    router.handle(`${name}:get` as RequestChannel, reply);
    registerSet(router, `${name}:set` as SetChannel, form, settings);
  };
  const start = async (router: MessageRouter, folder: string) => {
    const settings = await createDefault(folder);
    register(router, settings);
    console.log(`[KELVO Desktop] ${entry.ready(settings.get())}`);
    return settings;
  };
  return { create, createDefault, register, start };
}

// Some of these by name, for tests and benches. A new setting doesn't need to be added.
export const {
  create: createScreenCaptureSettings,
  createDefault: createDefaultScreenCaptureSettings,
  register: registerScreenCaptureIpc,
} = plainSetting(SETTINGS.screenCapture);
export const {
  create: createProjectIdentitySettings,
  createDefault: createDefaultProjectIdentitySettings,
  register: registerProjectIdentityIpc,
} = plainSetting(SETTINGS.projectIdentity);
export const {
  create: createCostModeSettings,
  createDefault: createDefaultCostModeSettings,
  register: registerCostModeIpc,
} = plainSetting(SETTINGS.costMode);
