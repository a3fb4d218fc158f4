import { type Env, envSwitch } from './env.ts';

/** Whether model runs tell on the console what they do: in development, or when asked to. */
export function runTracesOn(env: Env = process.env): boolean {
  return env['NODE_ENV'] === 'development' || envSwitch(env, 'KELVO_SURFACE_DEBUG');
}
