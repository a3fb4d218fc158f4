/*
 * Converts Gemini's token counts into the usage that pricing works with, so that cached input
 * isn't charged twice.
 */
import type { GenerateContentResponseUsageMetadata } from '@google/genai';

import type { ToolLoopUsage } from '../../../models/pricing.ts';

export type GoogleUsage = Pick<
  GenerateContentResponseUsageMetadata,
  | 'promptTokenCount'
  | 'cachedContentTokenCount'
  | 'candidatesTokenCount'
  | 'thoughtsTokenCount'
  | 'promptTokensDetails'
>;

/** The API includes cached input in the prompt's count, but they have different prices. */
export function normalizeGoogleUsage(usage: GoogleUsage = {}): ToolLoopUsage {
  // For example, 1000 prompt tokens with 600 cached become 400 input tokens and 600 cache reads.
  const cached = usage.cachedContentTokenCount ?? 0;
  const thoughts = usage.thoughtsTokenCount ?? 0;
  // Audio tokens remain part of inputTokens; this only states their share.
  const audio =
    usage.promptTokensDetails?.find(({ modality }) => modality === 'AUDIO')?.tokenCount ?? 0;
  // Reasoning and audio are left out when zero, not set to 0.
  return {
    inputTokens: Math.max(0, (usage.promptTokenCount ?? 0) - cached),
    outputTokens: usage.candidatesTokenCount ?? 0,
    cacheReadInputTokens: cached,
    ...(thoughts > 0 ? { reasoningTokens: thoughts } : {}),
    ...(audio > 0 ? { audioInputTokens: audio } : {}),
  };
}
