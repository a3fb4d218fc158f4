import { type Env, envLeadingInteger } from '../../shared/env.ts';

const DEFAULT_MS = 30_000;
const SHORTEST_MS = 5_000;
export const LONGEST_WINDOW_MS = 120_000;

/** Returns how much audio the page collects before it sends a window. */
export function resolveAsrWindowMs(env: Env = process.env): number {
  const asked = envLeadingInteger(env, 'KELVO_ASR_WINDOW_MS') ?? DEFAULT_MS;
  return Math.min(LONGEST_WINDOW_MS, Math.max(SHORTEST_MS, asked));
}
