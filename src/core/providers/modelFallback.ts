import type { ProviderId } from '../../models/providerIds.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import { isModelNotFoundError } from './providerErrors.ts';
/**
 * A model id from signed configuration or from the environment may be one that the provider doesn't
 * know. The run then goes on, once, with the model that is built in for its role.
 */
import { runTracesOn } from './runTraces.ts';

/** One run's model in use. Calls that can't fall back, and prices, go by it too. */
export interface ModelFallbackState {
  activeModel: string;
  fellBack: boolean;
}

export function newModelFallbackState(model: string): ModelFallbackState {
  return { activeModel: model, fellBack: false };
}

/** Told the refused model, none when it was the agent SDK's default, before the repeated call. */
export type OnModelFallback = (
  refusedModel: string | undefined,
  fallbackModel: string,
) => Promise<void> | void;

/** Makes one model call, and once in a run repeats it with the fallback model. */
export async function callWithModelFallback<T>(
  attempt: (model: string) => Promise<T>,
  options: {
    state: ModelFallbackState;
    fallbackModel?: string | undefined;
    provider: ProviderId;
    onFallback?: OnModelFallback | undefined;
  },
): Promise<T> {
  const { state, fallbackModel, provider, onFallback } = options;
  const refused = state.activeModel;
  try {
    return await attempt(refused);
  } catch (failure) {
    const canFallBack = !state.fellBack && fallbackModel && fallbackModel !== refused;
    if (!canFallBack || !isModelNotFoundError(failure, provider)) throw failure;
    state.fellBack = true;
    state.activeModel = fallbackModel;
  }
  await onFallback?.(refused, state.activeModel);
  return await attempt(state.activeModel);
}

/** Tells of a fallback on the console, when runs are traced, and in telemetry. */
export function makeModelFallbackLogger(options: {
  provider: ProviderId;
  runId?: string | undefined;
  telemetry?: TelemetrySink | undefined;
}): OnModelFallback {
  const { provider, runId, telemetry } = options;
  return async (refusedModel, fallbackModel) => {
    if (runTracesOn()) {
      console.log(
        `[model-fallback] ${provider} model '${refusedModel ?? '(default)'}' not found — falling back to built-in '${fallbackModel}'`,
      );
    }
    await telemetry?.emit({
      kind: 'model_fallback',
      ...(runId === undefined ? {} : { runId }),
      provider,
      fromModel: refusedModel ?? null,
      toModel: fallbackModel,
    });
  };
}
