/** A process environment. Every variable is a string or undefined. */
export type Env = Readonly<Record<string, string | undefined>>;

/** The longest delay that timers accept. Anything longer fires immediately. */
export const MAX_TIMER_MS = 2_147_483_647;

/** Returns the variable's value. An empty value counts as unset. */
export function envText(env: Env, name: string): string | undefined {
  const value = env[name];
  return value === undefined || value === '' ? undefined : value;
}

/** Returns the variable as a finite number. Any other value counts as unset. */
export function envNumber(env: Env, name: string): number | undefined {
  const value = env[name]?.trim();
  if (value === undefined || value === '') return undefined;
  const number = Number(value);
  return Number.isFinite(number) ? number : undefined;
}

/**
 * Returns the integer at the start of the variable, such as 30 for "30s", or undefined if there is
 * none.
 */
export function envLeadingInteger(env: Env, name: string): number | undefined {
  const value = Number.parseInt(env[name] ?? '', 10);
  return Number.isNaN(value) ? undefined : value;
}

/** Returns true only for exactly "1". */
export function envSwitch(env: Env, name: string): boolean {
  return env[name] === '1';
}

export function clampTimerMs(ms: number): number {
  return Math.min(ms, MAX_TIMER_MS);
}
