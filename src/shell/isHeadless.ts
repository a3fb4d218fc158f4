import { type Env, envSwitch } from '../shared/env.ts';

/**
 * Returns whether the program's window runs without being shown, because that was requested or because
 * there is no display.
 */
export function isHeadless(env: Env): boolean {
  return envSwitch(env, 'KELVO_HEADLESS') || !hasDisplay(env);
}

function hasDisplay(env: Env): boolean {
  return process.platform !== 'linux' || Boolean(env['DISPLAY'] ?? env['WAYLAND_DISPLAY']);
}
