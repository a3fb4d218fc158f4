/**
 * A model id from the signed configuration or the environment may be unknown to the provider. The run
 * then switches, once, to the built-in model for its role.
 */
import type { ProviderId } from '../../models/providerIds.ts';
import { builtInRoleModel, type ModelRole } from '../../models/roleModels.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import type { LlmComplete } from './contracts.ts';
import { isModelNotFoundError } from './providerErrors.ts';
import { runTracesOn } from './runTraces.ts';

/** The model that a run is using. Calls without a fallback and prices depend on it too. */
export interface ModelFallbackState {
  activeModel: string;
  fellBack: boolean;
}

export function newModelFallbackState(model: string): ModelFallbackState {
  return { activeModel: model, fellBack: false };
}

/**
 * Called before the call is repeated, with the rejected model, or undefined if that was the agent SDK's
 * default.
 */
export type OnModelFallback = (
  refusedModel: string | undefined,
  fallbackModel: string,
) => Promise<void> | void;

/** Makes a model call and, once per run, repeats it with the fallback model. */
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

/**
 * Returns a completion function for the model. If the provider doesn't know it, the role's built-in
 * model answers instead.
 */
export function completeWithFallback(
  make: (model: string) => LlmComplete,
  options: {
    role: ModelRole;
    model: string;
    provider: ProviderId;
    telemetry?: TelemetrySink | undefined;
  },
): LlmComplete {
  const { role, model, provider } = options;
  const fallbackModel = builtInRoleModel(role, provider);
  const onFallback = makeModelFallbackLogger(options);
  const complete = make(model);
  // Calls may run in parallel, so each one switches by itself.
  return (call) =>
    callWithModelFallback((active) => (active === model ? complete : make(active))(call), {
      state: newModelFallbackState(model),
      fallbackModel,
      provider,
      onFallback,
    });
}

/** Reports a fallback in telemetry, and on the console if runs are traced. */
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
