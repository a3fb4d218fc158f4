import { join } from 'node:path';

import { asRecord } from '../shared/input.ts';
import { createSettingsFile } from '../shared/settingsFile.ts';

/** One choice of the engineer, kept in memory: readers ask for it afresh at each use. */
export interface Setting<Value> {
  /** None when nothing was chosen: a setting applies no default. */
  get(): Value | null;
  /** Current at once, also when storing it fails. */
  set(value: Value): Promise<void>;
}

export interface SettingPersistence<Value> {
  /** Never fails. */
  load(): Promise<Value | null>;
  save(value: Value): Promise<void>;
}

export async function createSetting<Value>(
  persistence: SettingPersistence<Value>,
): Promise<Setting<Value>> {
  let current: Value | null = await persistence.load();
  return {
    get: () => current,
    async set(value) {
      current = value;
      await persistence.save(value);
    },
  };
}

/** A setting that is the one member of a small file; a member that isn't valid counts as absent. */
export function persistInFile<Value>(
  path: { readonly folder: string; readonly file: string; readonly member: string },
  isValid: (value: unknown) => value is Value,
  options?: { indent: number },
): SettingPersistence<Value> {
  const file = createSettingsFile(join(path.folder, path.file), options);
  return {
    async load() {
      const value = asRecord(await file.load())[path.member];
      return isValid(value) ? value : null;
    },
    save: (value) => file.save({ [path.member]: value }),
  };
}
