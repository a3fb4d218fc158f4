import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';

import { type Env, envText, envTimerMs } from './env.ts';

const DEFAULT_CONNECT_ATTEMPT_TIMEOUT_MS = 3000;
const DEFAULT_GOOGLE_CALL_TIMEOUT_MS = 60_000;

/**
 * Time-out of one Gemini request. What a signed configuration pushed for it counts only where the
 * variable isn't set at all.
 */
export function resolveGoogleCallTimeoutMs(env: Env = process.env, pushedMs?: number): number {
  const name = 'KELVO_GOOGLE_CALL_TIMEOUT_MS';
  const chosen = envText(env, name) === undefined ? pushedMs : envTimerMs(env, name);
  return chosen ?? DEFAULT_GOOGLE_CALL_TIMEOUT_MS;
}

/** How long one address of a host is tried before the next one. */
export function resolveConnectAttemptTimeoutMs(env: Env = process.env): number {
  return envTimerMs(env, 'KELVO_CONNECT_ATTEMPT_TIMEOUT_MS') ?? DEFAULT_CONNECT_ATTEMPT_TIMEOUT_MS;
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
