import { type Env, envSwitch } from '../../shared/env.ts';
import { RUN_MODE_VARIABLE } from '../../trust/runMode.ts';

/** Whether model runs tell on the console what they do: in development, or when asked to. */
export function runTracesOn(env: Env = process.env): boolean {
  return env[RUN_MODE_VARIABLE] === 'development' || envSwitch(env, 'KELVO_SURFACE_DEBUG');
}
