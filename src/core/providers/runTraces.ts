import { type Env, envSwitch } from '../../shared/env.ts';
import { RUN_MODE_VARIABLE } from '../../trust/runMode.ts';

/** Returns whether model runs log what they do on the console: in development, or if switched on. */
export function runTracesOn(env: Env = process.env): boolean {
  return env[RUN_MODE_VARIABLE] === 'development' || envSwitch(env, 'KELVO_SURFACE_DEBUG');
}
