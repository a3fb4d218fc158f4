import { type ToolLoopUsage, estimateCostUsd } from '../../../models/pricing.ts';
import type { Env } from '../../../shared/env.ts';
import type { FusedPromptVersion } from '../perception/fusedPrompts.ts';
import { fusePerceptionWindow } from '../perception/fusedWindow.ts';
import type { AsrService, AsrWindowResult, GeminiGenerate, VoicePrior } from '../types.ts';
import {
  resolveAsrModel,
  resolveReportDropped,
  resolveSelfChannel,
  resolveThinkingBudget,
} from './asrSettings.ts';
import {
  createGeminiGenerate,
  createGeminiGenerateFromClient,
  type GeminiMultimodalClient,
} from './geminiGenerate.ts';
import { transcribeWindow } from './plainTranscription.ts';

interface GeminiOptions {
  googleApiKey?: string | undefined;
  /** Defaults to the result of `resolveModel`. */
  model?: string | undefined;
  /** Defaults to `KELVO_ASR_MODEL`. */
  resolveModel?: ((env: Env) => string) | undefined;
  env?: Env | undefined;
  thinkingBudget?: number | undefined;
  /** Replaces the client made from the key. */
  client?: GeminiMultimodalClient | undefined;
  /** Replaces the Gemini API. */
  generate?: GeminiGenerate | undefined;
  /** The usage to report if an injected port doesn't report any. */
  presuppliedUsage?: ToolLoopUsage | undefined;
}

export interface GeminiAsrOptions extends GeminiOptions {
  transcribe?: typeof transcribeWindow | undefined;
}

export interface FusedGeminiAsrOptions extends GeminiOptions {
  selfChannel?: number | undefined;
  selfMargin?: number | undefined;
  reportDropped?: boolean | undefined;
  promptVersion?: FusedPromptVersion | undefined;
  voicePrior?: VoicePrior | undefined;
}

/** Transcribes only. Which lines are the engineer's is up to the model alone. */
export function createGeminiAsrService(options: GeminiAsrOptions): AsrService {
  const { transcribe = transcribeWindow } = options;
  return geminiService(options, (window, generate) => transcribe(window, { generate }));
}

/** Returns the transcript and the verdict from a single call, checked against the audio. */
export function createFusedGeminiAsrService(options: FusedGeminiAsrOptions): AsrService {
  const { env = process.env, selfMargin, promptVersion, voicePrior } = options;
  const settings = {
    selfChannel: resolveSelfChannel(env, options.selfChannel),
    reportDropped: resolveReportDropped(env, options.reportDropped),
    selfMargin,
    promptVersion,
  };
  return geminiService(options, (window, generate) =>
    fusePerceptionWindow({ ...window, ...settings }, { generate, voicePrior }),
  );
}

function geminiService(
  options: GeminiOptions,
  run: (
    window: Parameters<AsrService['transcribeWindow']>[0],
    generate: GeminiGenerate,
  ) => Promise<AsrWindowResult>,
): AsrService {
  const { env = process.env, googleApiKey = '', client } = options;
  const model = options.model ?? (options.resolveModel ?? resolveAsrModel)(env);
  const thinkingBudget = resolveThinkingBudget(env, options.thinkingBudget);
  return {
    modelLabel: model,
    channels: 'stereo',
    async transcribeWindow(window) {
      // Windows may overlap, so each has its own port and its own usage.
      let usage = options.presuppliedUsage;
      const onUsage = (reported: ToolLoopUsage): void => {
        usage = reported;
      };
      const generate =
        options.generate ??
        (client
          ? createGeminiGenerateFromClient(client, model, onUsage, thinkingBudget)
          : createGeminiGenerate(googleApiKey, model, onUsage, thinkingBudget));
      const result = await run(window, generate);
      const estimatedCostUsd = usage && estimateCostUsd('google', model, usage);
      return {
        ...result,
        ...(usage ? { usage } : {}),
        ...(estimatedCostUsd === undefined ? {} : { estimatedCostUsd }),
      };
    },
  };
}
