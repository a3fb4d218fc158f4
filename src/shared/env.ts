/** An environment as a process has it: a variable is a text or absent. */
export type Env = Readonly<Record<string, string | undefined>>;

/** Longest delay the event loop's timers take; anything above fires at once. */
export const MAX_TIMER_MS = 2_147_483_647;

/** The variable's text; an empty value counts as unset. */
export function envText(env: Env, name: string): string | undefined {
  const value = env[name];
  return value === undefined || value === '' ? undefined : value;
}

/** The variable as a finite number; empty, blank or anything else counts as unset. */
export function envNumber(env: Env, name: string): number | undefined {
  const value = env[name]?.trim();
  if (value === undefined || value === '') return undefined;
  const number = Number(value);
  return Number.isFinite(number) ? number : undefined;
}

/** The whole number that the variable's text begins with, as 30 in "30s"; none when it doesn't. */
export function envLeadingInteger(env: Env, name: string): number | undefined {
  const value = Number.parseInt(env[name] ?? '', 10);
  return Number.isNaN(value) ? undefined : value;
}

/** On only for exactly "1". */
export function envSwitch(env: Env, name: string): boolean {
  return env[name] === '1';
}

export function clampTimerMs(ms: number): number {
  return Math.min(ms, MAX_TIMER_MS);
}
