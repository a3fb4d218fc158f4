/**
 * What runs on the local model server and what in the cloud. Perception is the transcription and the
 * topic detection of each live window; every agent run follows the provider.
 */
import {
  type InferenceMode,
  isInferenceMode,
  localInferenceEnabled,
} from '../../data/secureStore/inferenceModes.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import { type Env, envText } from '../../shared/env.ts';

/**
 * The environment's mode, else the chosen one as long as local inference is enabled, else "cloud": a
 * leftover choice can't send live audio to a server that isn't there.
 */
export function resolveInferenceMode(env: Env, persisted: string | null): InferenceMode {
  const forced = envText(env, 'KELVO_INFERENCE_MODE');
  if (isInferenceMode(forced)) return forced;
  return localInferenceEnabled(env) && isInferenceMode(persisted) ? persisted : 'cloud';
}

/** How one live window is perceived. */
export interface PerceptionPlan {
  /** On the local model server. It is never retried in the cloud. */
  readonly local: boolean;
  /** One call gives the transcript and the topic verdict. */
  readonly fused: boolean;
  /** The speech goes through Gemini, whichever provider the runs have. */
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

/** A setting as a reader sees it: none when nothing was chosen. */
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
