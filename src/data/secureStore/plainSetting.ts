import { join } from 'node:path';

import type { RequestChannel } from '../../bridge/contract.ts';
import type { MessageRouter } from '../../bridge/router.ts';
import {
  createSetting,
  persistInFile,
  registerSet,
  type SetChannel,
  type Setting,
  type SettingForm,
  type SettingPersistence,
} from './setting.ts';

/** A setting that consists of a single value. */
interface Entry<Name, Member extends string, Value, Unset> {
  /** Its channels are `NAME:get` and `NAME:set`. */
  readonly name: Name;
  readonly file: string;
  readonly form: SettingForm<Value, Member>;
  /** Applies until something is chosen. */
  readonly default: Value;
  /** What the program's readers get until then, if that isn't the default. */
  readonly unset?: Unset;
  /**
   * Applies while the file is damaged, if the default might allow something that the engineer had
   * forbidden.
   */
  readonly ifUnreadable?: Value;
  readonly normalise?: (value: Value) => Value;
  /** Returns the line that is logged at the start, without any of the engineer's words. */
  readonly ready: (value: Value | Unset) => string;
}

/** Returns the entry with everything that follows from it. */
export function plainSetting<
  const Name extends string,
  const Member extends string,
  Value,
  Unset = Value,
>(entry: Entry<Name, Member, Value, Unset>) {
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
  return { ...entry, create, createDefault, register, start };
}
