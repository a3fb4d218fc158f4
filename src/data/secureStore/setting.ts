import type { RequestChannel } from '../../bridge/contract.ts';
import type { MessageRouter } from '../../bridge/router.ts';
import { asRecord } from '../../shared/input.ts';
import { createSettingsFile } from '../../shared/settingsFile.ts';
import type { SettingForm } from './settingEntry.ts';

/** One of the engineer's choices, kept in memory. Readers ask for it each time they need it. */
export interface Setting<Value, Unset = null> {
  /** Returns `Unset` if nothing has been chosen: null if the readers know the default. */
  get(): Value | Unset;
  /** Takes effect immediately, even if storing it fails. */
  set(value: Value): Promise<void>;
}

export interface SettingPersistence<Value> {
  /** Never fails. */
  load(): Promise<Value | null>;
  save(value: Value): Promise<void>;
}

/**
 * `normalise` is applied to every chosen value, and to the content of the file, which may have been
 * edited manually.
 */
export async function createSetting<Value, Unset = null>(
  persistence: SettingPersistence<Value>,
  unset: Unset = null as Unset,
  normalise: (value: Value) => Value = (value) => value,
): Promise<Setting<Value, Unset>> {
  const loaded = await persistence.load();
  let current = loaded === null ? unset : normalise(loaded);
  return {
    get: () => current,
    async set(value) {
      const stored = normalise(value);
      current = stored;
      await persistence.save(stored);
    },
  };
}

function read<Value>({ member, isValid }: SettingForm<Value>, record: unknown): Value | null {
  const value = asRecord(record)[member];
  return isValid(value) ? value : null;
}

/**
 * `indent` is for files that people edit. A damaged file counts as nothing chosen, unless
 * `ifUnreadable` is set.
 */
export function persistInFile<Value>(
  path: string,
  form: SettingForm<Value>,
  { indent, ifUnreadable }: { indent?: number; ifUnreadable?: Value | undefined } = {},
): SettingPersistence<Value> {
  const file = createSettingsFile(path, {
    indent,
    isValid: (record) => read(form, record) !== null,
    ifUnreadable: { [form.member]: ifUnreadable },
  });
  return {
    load: async () => read(form, await file.load()),
    save: (value) => file.save({ [form.member]: value }),
  };
}

export type SetChannel = Exclude<
  Extract<RequestChannel, `${string}:set`>,
  'keys:set' | 'glossary:set'
>;

/** Lets the page change the setting. */
export function registerSet<Value>(
  router: MessageRouter,
  channel: SetChannel,
  form: SettingForm<Value>,
  setting: Pick<Setting<Value, unknown>, 'set'>,
): void {
  router.handle(channel, async (_event, input) => {
    const value = read(form, input);
    if (value === null) return { ok: false, error: form.error };
    await setting.set(value);
    return { ok: true };
  });
}
