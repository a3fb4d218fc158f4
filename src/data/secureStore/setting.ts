import type { RequestChannel } from '../../bridge/contract.ts';
import type { MessageRouter } from '../../bridge/router.ts';
import { asRecord } from '../../shared/input.ts';
import { createSettingsFile } from '../../shared/settingsFile.ts';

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

/** How a setting stands in its file and in the page's requests: as the one member of a record. */
export interface SettingForm<Value> {
  readonly member: string;
  readonly isValid: (value: unknown) => value is Value;
}

function read<Value>({ member, isValid }: SettingForm<Value>, record: unknown): Value | null {
  const value = asRecord(record)[member];
  return isValid(value) ? value : null;
}

/** `indent` is for files that people edit. */
export function persistInFile<Value>(
  path: string,
  form: SettingForm<Value>,
  options?: { indent: number },
): SettingPersistence<Value> {
  const file = createSettingsFile(path, options);
  return {
    load: async () => read(form, await file.load()),
    save: (value) => file.save({ [form.member]: value }),
  };
}

/** Lets the page change the setting; `error` answers a request without a valid value. */
export function registerSet<Value>(
  router: MessageRouter,
  channel: Exclude<Extract<RequestChannel, `${string}:set`>, 'keys:set' | 'glossary:set'>,
  form: SettingForm<Value>,
  error: string,
  setting: Pick<Setting<Value>, 'set'>,
): void {
  router.handle(channel, async (_event, input) => {
    const value = read(form, input);
    if (value === null) return { ok: false, error };
    await setting.set(value);
    return { ok: true };
  });
}
