/** The form of a setting in its file and in the page's requests: a record with this one field. */
export interface SettingForm<Value, Member extends string = string> {
  readonly member: Member;
  readonly isValid: (value: unknown) => value is Value;
  /** The answer to a request without a valid value. */
  readonly error: string;
}

export function oneOf<const Member extends string, Value extends string>(
  member: Member,
  values: readonly Value[],
): SettingForm<Value, Member> {
  return {
    member,
    isValid: (value): value is Value => values.some((each) => each === value),
    error: `Invalid ${member}: must be one of ${values.join(', ')}`,
  };
}

interface Kinds {
  boolean: boolean;
  string: string;
}

export function anyOf<const Member extends string, Kind extends keyof Kinds>(
  member: Member,
  kind: Kind,
): SettingForm<Kinds[Kind], Member> {
  return {
    member,
    isValid: (value): value is Kinds[Kind] => typeof value === kind,
    error: `Invalid payload: { ${member}: ${kind} } required`,
  };
}

/** A setting that consists of a single value. */
export interface SettingEntry<
  Name extends string = string,
  Member extends string = string,
  Value = unknown,
  Unset = unknown,
> {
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
  normalise?(value: Value): Value;
  /** Returns the line that is logged at the start, without any of the engineer's words. */
  ready(value: Value | Unset): string;
}

/** Returns the entry unchanged, with its exact type. */
export function settingEntry<
  const Name extends string,
  const Member extends string,
  Value,
  Unset = Value,
>(entry: SettingEntry<Name, Member, Value, Unset>): SettingEntry<Name, Member, Value, Unset> {
  return entry;
}
