import { DEFAULT_BUNDLE } from '../../data/config/builtInBundle.ts';
import type { ConfigStore } from '../../data/config/configStore.ts';
import { type CostMode, DEFAULT_COST_MODE } from '../../data/secureStore/costModes.ts';
import type { InferenceMode } from '../../data/secureStore/inferenceModes.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import { resolveRoleModel } from '../../models/roleModels.ts';
import type { Env } from '../../shared/env.ts';
import {
  type Readable,
  resolveInferenceMode,
  resolvePerceptionPlan,
} from '../providers/inferenceRouting.ts';
import { resolveProviderId } from '../providers/providerSelection.ts';
import type { CaptureStamps } from '../telemetry/captureSession.ts';

export interface CaptureStampSources {
  readonly providerSettings?: Readable<ProviderId> | undefined;
  readonly inferenceModeSettings?: Readable<InferenceMode> | undefined;
  readonly costModeSettings?: Readable<CostMode> | undefined;
  readonly getConfigStore?: (() => Pick<ConfigStore, 'get'> | undefined) | undefined;
  readonly env?: Env;
}

/**
 * Returns a function that describes the active configuration at the time of the call, as recorded in a
 * capture's marker.
 */
export function createCaptureStampResolver(sources: CaptureStampSources): () => CaptureStamps {
  const { providerSettings, inferenceModeSettings, costModeSettings, env = process.env } = sources;

  function modeStamps(
    provider: ProviderId,
  ): Pick<CaptureStamps, 'inferenceMode' | 'perceptionMode'> {
    try {
      const mode = resolveInferenceMode(env, inferenceModeSettings?.get() ?? null);
      const { fused, local } = resolvePerceptionPlan(env, { mode, activeProvider: provider });
      const perceptionMode = !fused ? 'two_stage' : local ? 'local_fused' : 'cloud_fused';
      return { inferenceMode: mode, perceptionMode };
    } catch {
      // The rest of the marker is valid without them.
      return {};
    }
  }

  return () => {
    const provider = resolveProviderId(env, providerSettings?.get());
    const bundle = sources.getConfigStore?.()?.get();
    return {
      provider,
      ...modeStamps(provider),
      bundleVersion: bundle?.version ?? DEFAULT_BUNDLE.version,
      detectModel: resolveRoleModel('surfacingDetect', env, provider, bundle?.models),
      gatherModel: resolveRoleModel('surfacingGather', env, provider, bundle?.models),
      costMode: costModeSettings?.get() ?? DEFAULT_COST_MODE,
    };
  };
}
