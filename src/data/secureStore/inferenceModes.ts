import { type Env, envSwitch } from '../../shared/env.ts';

/** Where models run: in the cloud, with only live perception on this machine, or completely here. */
export const INFERENCE_MODES = ['cloud', 'hybrid', 'local'] as const;

export type InferenceMode = (typeof INFERENCE_MODES)[number];

export function isInferenceMode(value: unknown): value is InferenceMode {
  return INFERENCE_MODES.some((mode) => mode === value);
}

/** Returns whether a stored "hybrid" or "local" applies at all. */
export function localInferenceEnabled(env: Env = process.env): boolean {
  return envSwitch(env, 'KELVO_ENABLE_LOCAL_INFERENCE');
}
