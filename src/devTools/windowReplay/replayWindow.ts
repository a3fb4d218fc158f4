import type { FusedWindowInput } from '../../agent/asr/perception/fusedRequest.ts';
import { type FusedResult, fusePerceptionWindow } from '../../agent/asr/perception/fusedWindow.ts';
import { createGeminiGenerate } from '../../agent/asr/services/geminiGenerate.ts';
import {
  createLocalFusedGenerate,
  type LocalFusedGenerateOptions,
} from '../../agent/asr/services/localFusedGenerate.ts';
import type { GeminiGenerate } from '../../agent/asr/types.ts';
import type { OnUsage } from '../../core/providers/contracts.ts';
import { type ToolLoopUsage, estimateCostUsd } from '../../models/pricing.ts';
import { errorText } from '../../shared/errors.ts';
import { parseJson } from '../../shared/input.ts';
import { resumableCalls, type PaidReplies } from '../toolkit/paidReplies.ts';

/** The result of one recorded window. Even a failed call may have cost something. */
type ReplayedWindow = {
  readonly ms: number;
  /** Undefined if the model didn't report any. */
  readonly usage: ToolLoopUsage | undefined;
  /** 0 for a model without a price. */
  readonly costUsd: number;
} & (
  | { readonly result: FusedResult; readonly failure?: undefined }
  | { readonly result?: undefined; readonly failure: string; readonly isUnreadable: boolean }
);

/** Sends one window at a time to the model, in the same way as the live path. Never rejects. */
export type ReplayWindow = (window: FusedWindowInput) => Promise<ReplayedWindow>;

interface ReplayOptions {
  /** Replaces the live prompt. */
  readonly systemPrompt?: string | undefined;
  readonly paid?: PaidReplies | undefined;
}

export function googleReplay(
  apiKey: string,
  model: string,
  { paid, ...options }: ReplayOptions = {},
): ReplayWindow {
  return replayWith(
    (onUsage) => {
      const make = (onCallUsage: OnUsage) => createGeminiGenerate(apiKey, model, onCallUsage);
      return paid ? resumableCalls(paid, model, make, onUsage) : make(onUsage);
    },
    (usage) => estimateCostUsd('google', model, usage) ?? 0,
    options,
  );
}

export function localReplay(
  server: Omit<LocalFusedGenerateOptions, 'onUsage'>,
  options?: Pick<ReplayOptions, 'systemPrompt'>,
): ReplayWindow {
  return replayWith(
    (onUsage) => createLocalFusedGenerate({ ...server, onUsage }),
    () => 0,
    options,
  );
}

/**
 * Returns the saved result for a window that an earlier run has paid for, including the time that it
 * took. `setup` is everything else that the answer depends on.
 */
export function resumableReplay(
  paid: PaidReplies,
  setup: unknown,
  replay: ReplayWindow,
): ReplayWindow {
  return async (window) => {
    let replayed: ReplayedWindow | undefined;
    const { text } = await paid.take([setup, window], async () => {
      replayed = await replay(window);
      return { text: replayed.result ? JSON.stringify(replayed) : '' };
    });
    return replayed ?? (parseJson(text) as ReplayedWindow);
  };
}

function replayWith(
  makeGenerate: (onUsage: OnUsage) => GeminiGenerate,
  priceOf: (usage: ToolLoopUsage) => number,
  { systemPrompt }: Pick<ReplayOptions, 'systemPrompt'> = {},
): ReplayWindow {
  let usage: ToolLoopUsage | undefined;
  const generate = makeGenerate((callUsage) => (usage = callUsage));
  return async (window) => {
    usage = undefined;
    const startedAt = performance.now();
    const spent = () => ({
      ms: Math.round(performance.now() - startedAt),
      usage,
      costUsd: usage ? priceOf(usage) : 0,
    });
    try {
      // There is no point in paying a model to hear nothing.
      if (!window.audioWavBase64) throw new Error('the window has no audio');
      const result = await fusePerceptionWindow(window, { generate, systemPrompt });
      // Treated as silence, it would count as a verdict.
      return result.isUnreadable
        ? { failure: 'the reply could not be read', isUnreadable: true, ...spent() }
        : { result, ...spent() };
    } catch (error) {
      return { failure: errorText(error) || 'the call failed', isUnreadable: false, ...spent() };
    }
  };
}
