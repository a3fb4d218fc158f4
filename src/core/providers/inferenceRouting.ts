/**
 * What runs on the local model server, and what in the cloud. Perception means transcribing each live
 * window and detecting its topic; every agent run uses the chosen provider.
 */
import {
  type InferenceMode,
  isInferenceMode,
  localInferenceEnabled,
} from '../../data/secureStore/inferenceModes.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import { type Env, envText } from '../../shared/env.ts';

/**
 * Returns the environment's mode; otherwise the chosen one, provided that local inference is enabled;
 * otherwise "cloud". That way, an old choice can't send live audio to a server that doesn't exist.
 */
export function resolveInferenceMode(env: Env, persisted: string | null): InferenceMode {
  const forced = envText(env, 'KELVO_INFERENCE_MODE');
  if (isInferenceMode(forced)) return forced;
  return localInferenceEnabled(env) && isInferenceMode(persisted) ? persisted : 'cloud';
}

/** How a live window is perceived. */
export interface PerceptionPlan {
  /** Runs on the local model server. It is never retried in the cloud. */
  readonly local: boolean;
  /** A single call returns both the transcript and the verdict on its topic. */
  readonly fused: boolean;
  /** The speech is sent to Gemini, whichever provider the runs use. */
  readonly requiresGoogleKey: boolean;
}

export function resolvePerceptionPlan(
  env: Env,
  { mode, activeProvider }: { mode: InferenceMode; activeProvider: ProviderId },
): PerceptionPlan {
  const local = perceptionIsLocal(mode, env);
  return {
    local,
    fused: fusedSwitch(env) ?? (local || activeProvider === 'google'),
    requiresGoogleKey: !local && activeProvider !== 'openai',
  };
}

function perceptionIsLocal(mode: InferenceMode, env: Env): boolean {
  const service = env['KELVO_ASR_SERVICE'];
  if (service === 'local' || env['KELVO_LOCAL_ASR'] === '1') return true;
  return service !== 'gemini' && mode !== 'cloud';
}

function fusedSwitch(env: Env): boolean | undefined {
  const value = env['KELVO_FUSED_PERCEPTION'];
  return value === '1' ? true : value === '0' ? false : undefined;
}

/** A setting that can only be read. Null if nothing has been chosen. */
export interface Readable<Value> {
  get(): Value | null;
}

/**
 * The chosen provider as every agent run must see it: "local" while all inference is local. The
 * settings page and the pairing of phones read the choice itself.
 */
export function createEffectiveProviderSettings(options: {
  providerSettings?: Readable<ProviderId> | undefined;
  inferenceModeSettings?: Readable<InferenceMode> | undefined;
  env?: Env;
}): Readable<ProviderId> {
  const { providerSettings, inferenceModeSettings, env = process.env } = options;
  return {
    get() {
      const mode = resolveInferenceMode(env, inferenceModeSettings?.get() ?? null);
      return mode === 'local' ? 'local' : (providerSettings?.get() ?? null);
    },
  };
}
