/*
 * Builds a service that sends a window's audio to OpenAI and adds an estimate of what the call
 * cost. The model, its price and the channel settings are fixed at creation; a call then goes
 * through transcribeOpenAIWindow, which returns the lines, the length of the audio and the
 * vendor's usage record. The cost follows from the length alone, and token counts are merely
 * reported beside it.
 */
import { OPENAI_ASR_PER_MIN_USD } from '../../../models/modelTable.ts';
import type { ToolLoopUsage } from '../../../models/pricing.ts';
import type { Env } from '../../../shared/env.ts';
import { asRecord } from '../../../shared/input.ts';
import type { AsrService } from '../types.ts';
import { resolveSelfChannel } from './asrSettings.ts';
import {
  createOpenAITranscribe,
  transcribeOpenAIWindow,
  type TranscribePort,
} from './openaiTranscription.ts';

const OPENAI_ASR_DEFAULT_MODEL =
  'gpt-4o-transcribe-diarize' satisfies keyof typeof OPENAI_ASR_PER_MIN_USD;

/** A variable may name any other model. */
const PER_MIN_USD: Readonly<Record<string, number>> = OPENAI_ASR_PER_MIN_USD;
/**
 * Keeps the estimate a number for a model that the table doesn't list.
 */
const OTHER_MODEL_PER_MIN_USD = 0.006;

const DEFAULT_SELF_MARGIN = 1;

export interface OpenAIAsrOptions {
  openaiApiKey?: string | undefined;
  /** Defaults to `KELVO_OPENAI_ASR_MODEL`. */
  model?: string | undefined;
  env?: Env | undefined;
  selfChannel?: number | undefined;
  selfMargin?: number | undefined;
  /** Replaces the vendor's API. */
  transcribe?: TranscribePort | undefined;
  /**
   * This and buildFile have no effect if transcribe is given, because no OpenAI client is built
   * then.
   */
  createClient?: Parameters<typeof createOpenAITranscribe>[2];
  buildFile?: Parameters<typeof createOpenAITranscribe>[3];
}

/** Transcribes only, with anonymous voices. */
export function createOpenAIAsrService(options: OpenAIAsrOptions): AsrService {
  const { env = process.env, openaiApiKey = '', createClient, buildFile } = options;
  const model = options.model ?? env['KELVO_OPENAI_ASR_MODEL'] ?? OPENAI_ASR_DEFAULT_MODEL;
  const usdPerMinute = PER_MIN_USD[model] ?? OTHER_MODEL_PER_MIN_USD;
  // Built once per service, so that all its windows share the client that createOpenAITranscribe
  // creates on the first call.
  const measure = {
    transcribe:
      options.transcribe ?? createOpenAITranscribe(openaiApiKey, model, createClient, buildFile),
    selfChannel: resolveSelfChannel(env, options.selfChannel),
    margin: options.selfMargin ?? DEFAULT_SELF_MARGIN,
  };
  return {
    modelLabel: model,
    channels: 'stereo',
    async transcribeWindow(window) {
      const { utterances, durationSec, usage } = await transcribeOpenAIWindow(window, measure);
      // Six seconds at 0.006 USD a minute cost 0.0006 USD. Audio that can't be decoded counts as 0
      // seconds and so costs nothing here.
      const estimatedCostUsd = (durationSec / 60) * usdPerMinute;
      const tokens = readTokenUsage(usage);
      return { utterances, estimatedCostUsd, ...(tokens ? { usage: tokens } : {}) };
    },
  };
}

/** Returns undefined for a model that is billed by duration and reports no tokens. */
function readTokenUsage(usage: unknown): ToolLoopUsage | undefined {
  const { input_tokens: input, output_tokens: output, input_token_details } = asRecord(usage);
  // Both counts are required; a record with only one of them is treated as no record.
  if (typeof input !== 'number' || typeof output !== 'number') return undefined;
  const { audio_tokens: audio } = asRecord(input_token_details);
  return {
    inputTokens: input,
    outputTokens: output,
    ...(typeof audio === 'number' && audio > 0 ? { audioInputTokens: audio } : {}),
  };
}
