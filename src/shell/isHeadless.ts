import { type Env, envSwitch } from '../shared/env.ts';

/** Whether the program's window runs without being shown: nobody asked for it, or nobody could see it. */
export function isHeadless(env: Env): boolean {
  return envSwitch(env, 'KELVO_HEADLESS') || !hasDisplay(env);
}

function hasDisplay(env: Env): boolean {
  return process.platform !== 'linux' || Boolean(env['DISPLAY'] ?? env['WAYLAND_DISPLAY']);
}
