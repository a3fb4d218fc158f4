import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';

import { clampTimerMs, type Env, envText } from './env.ts';

const DEFAULT_CONNECT_ATTEMPT_TIMEOUT_MS = 3000;
const DEFAULT_GOOGLE_CALL_TIMEOUT_MS = 60_000;

/** Returns the string as a delay in whole milliseconds that a timer accepts, or the fallback. */
export function resolvePositiveIntEnv(raw: string | undefined, fallback: number): number {
  const ms = Math.floor(Number(raw ?? ''));
  return Number.isFinite(ms) && ms > 0 ? clampTimerMs(ms) : fallback;
}

/**
 * Returns the timeout of a Gemini request. A value pushed by the signed configuration is used only if
 * the variable isn't set at all.
 */
export function resolveGoogleCallTimeoutMs(env: Env = process.env, pushedMs?: number): number {
  const chosen = envText(env, 'KELVO_GOOGLE_CALL_TIMEOUT_MS');
  if (chosen === undefined && pushedMs !== undefined) return pushedMs;
  return resolvePositiveIntEnv(chosen, DEFAULT_GOOGLE_CALL_TIMEOUT_MS);
}

/** Returns how long to try one address of a host before the next. */
export function resolveConnectAttemptTimeoutMs(env: Env = process.env): number {
  return resolvePositiveIntEnv(
    env['KELVO_CONNECT_ATTEMPT_TIMEOUT_MS'],
    DEFAULT_CONNECT_ATTEMPT_TIMEOUT_MS,
  );
}

/**
 * Sets the timeout for all connections that the process opens from now on. The runtime's default of 250
 * ms is shorter than a handshake on a slow connection, so it would give up on every address in turn.
 * Returns whether the runtime has this setting.
 */
export function applyConnectAttemptTimeout(
  setter: ((ms: number) => void) | null = setDefaultAutoSelectFamilyAttemptTimeout,
  env: Env = process.env,
): boolean {
  if (!setter) return false;
  setter(resolveConnectAttemptTimeoutMs(env));
  return true;
}
