import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';

import { clampTimerMs, type Env, envText } from './env.ts';

const DEFAULT_CONNECT_ATTEMPT_TIMEOUT_MS = 3000;
const DEFAULT_GOOGLE_CALL_TIMEOUT_MS = 60_000;

/** The text as a delay in whole milliseconds that a timer can take, or the fallback. */
export function resolvePositiveIntEnv(raw: string | undefined, fallback: number): number {
  const ms = Math.floor(Number(raw ?? ''));
  return Number.isFinite(ms) && ms > 0 ? clampTimerMs(ms) : fallback;
}

/**
 * Time-out of one Gemini request. What a signed configuration pushed for it counts only where the
 * variable isn't set at all.
 */
export function resolveGoogleCallTimeoutMs(env: Env = process.env, pushedMs?: number): number {
  const chosen = envText(env, 'KELVO_GOOGLE_CALL_TIMEOUT_MS');
  if (chosen === undefined && pushedMs !== undefined) return pushedMs;
  return resolvePositiveIntEnv(chosen, DEFAULT_GOOGLE_CALL_TIMEOUT_MS);
}

/** How long one address of a host is tried before the next one. */
export function resolveConnectAttemptTimeoutMs(env: Env = process.env): number {
  return resolvePositiveIntEnv(
    env['KELVO_CONNECT_ATTEMPT_TIMEOUT_MS'],
    DEFAULT_CONNECT_ATTEMPT_TIMEOUT_MS,
  );
}

/**
 * Sets the window for all connections that the process opens from now on. The runtime's own 250 ms
 * are shorter than a handshake on a slow link: every address would be given up in turn. Answers
 * whether there was anything to set it with.
 */
export function applyConnectAttemptTimeout(
  setter: ((ms: number) => void) | null = setDefaultAutoSelectFamilyAttemptTimeout,
  env: Env = process.env,
): boolean {
  if (!setter) return false;
  setter(resolveConnectAttemptTimeoutMs(env));
  return true;
}
