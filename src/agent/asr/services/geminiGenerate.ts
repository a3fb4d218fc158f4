/*
 * Turns a system text, parts and a JSON schema into one generateContent request and returns the
 * text of the answer. The two factories differ only in where the client comes from; the function
 * they return does the work. Each call makes its own long-text store, which both shortens the
 * inline data and supplies the fetch that sends the request. Usage is reported before the answer
 * is checked, and failures leave through one normalising catch.
 */
import type { ThinkingConfig } from '@google/genai';

import type { OnUsage } from '../../../core/providers/contracts.ts';
import { discreetFetch } from '../../../core/providers/discreetFetch.ts';
import {
  createGoogleClient,
  type GoogleModelsClient,
} from '../../../core/providers/google/client.ts';
import { normaliseGoogleError } from '../../../core/providers/google/errors.ts';
import { buildThinkingConfig } from '../../../core/providers/google/thinking.ts';
import { normalizeGoogleUsage } from '../../../core/providers/google/usage.ts';
import { roleTunable } from '../../../data/config/tunables.ts';
import type { Env } from '../../../shared/env.ts';
import { createLongTexts, type LongTexts } from '../../../shared/longTexts.ts';
import { resolveGoogleCallTimeoutMs } from '../../../shared/networkTimeouts.ts';
import type { GeminiGenerate, GeneratePart } from '../types.ts';
import { requireWholeAnswer } from './requireWholeAnswer.ts';

export type GeminiMultimodalClient = GoogleModelsClient;

/** Calls the Gemini API: one request per call, without thinking unless asked for. */
export function createGeminiGenerate(
  googleApiKey: string,
  model: string,
  onUsage?: OnUsage,
  thinkingBudget = 0,
): GeminiGenerate {
  // One client serves all calls of the returned function.
  const client = createGoogleClient({ apiKey: googleApiKey });
  return createGeminiGenerateFromClient(client, model, onUsage, thinkingBudget);
}

export function createGeminiGenerateFromClient(
  client: GeminiMultimodalClient,
  model: string,
  onUsage?: OnUsage,
  thinkingBudget = 0,
  env: Env = process.env,
): GeminiGenerate {
  return async ({ system, parts, jsonSchema }) => {
    // The data below must be shortened by the same object whose fetch goes into httpOptions. A new
    // one for each call keeps overlapping windows apart.
    const long = createLongTexts();
    try {
      const { text, usageMetadata, candidates } = await client.models.generateContent({
        model,
        contents: [{ role: 'user', parts: parts.map((part) => withShortData(part, long)) }],
        config: {
          ...(system ? { systemInstruction: system } : {}),
          responseMimeType: 'application/json',
          responseJsonSchema: jsonSchema.schema,
          temperature: 0,
          thinkingConfig: buildThinkingConfig(model, thinkingBudget) as ThinkingConfig,
          httpOptions: {
            timeout: resolveGoogleCallTimeoutMs(env, roleTunable('asr', 'timeoutMs')),
            fetch: discreetFetch(long.fetch),
          },
        },
      });
      // Comes before the check of the answer, so the tokens of an answer that is then rejected
      // still count.
      onUsage?.(normalizeGoogleUsage(usageMetadata));
      return requireWholeAnswer(text, candidates?.[0]?.finishReason);
    } catch (failure) {
      // Also catches what onUsage and requireWholeAnswer throw, not just failures of the request.
      throw normaliseGoogleError(failure);
    }
  };
}

/**
 * Text parts pass through as they are. For inline data a new object is built, so the caller's part
 * keeps its full data.
 */
function withShortData(part: GeneratePart, long: LongTexts): GeneratePart {
  if ('text' in part) return part;
  const { mimeType, data } = part.inlineData;
  return { inlineData: { mimeType, data: long.shorten(data) } };
}
