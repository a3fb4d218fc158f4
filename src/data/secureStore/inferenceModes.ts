import { type Env, envSwitch } from '../../shared/env.ts';

/** Where model work runs: in the cloud, with live perception on this machine, or all of it here. */
export const INFERENCE_MODES = ['cloud', 'hybrid', 'local'] as const;

export type InferenceMode = (typeof INFERENCE_MODES)[number];

export function isInferenceMode(value: unknown): value is InferenceMode {
  return INFERENCE_MODES.some((mode) => mode === value);
}

/** Whether a stored "hybrid" or "local" is honoured at all. */
export function localInferenceEnabled(env: Env = process.env): boolean {
  return envSwitch(env, 'KELVO_ENABLE_LOCAL_INFERENCE');
}
