import type { Env } from './env.ts';

/** The whole number that the variable's text begins with, as 30 in "30s"; none when it doesn't. */
export function envLeadingInteger(env: Env, name: string): number | undefined {
  const value = Number.parseInt(env[name] ?? '', 10);
  return Number.isNaN(value) ? undefined : value;
}
