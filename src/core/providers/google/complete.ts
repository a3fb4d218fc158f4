/*
 * Turns one prompt into one Gemini request and its response into text, plus the reason if the
 * answer ended early. The ask function does a single attempt; the exported creators wrap it, one
 * of them directly in the retry for cut-off answers. Usage goes to the callback on the way, and
 * failures leave with their class attached.
 */
import type { GenerateContentConfig, ThinkingConfig } from '@google/genai';

import { resolveGoogleCallTimeoutMs } from '../../../shared/networkTimeouts.ts';
import {
  DEFAULT_COMPLETION_MAX_TOKENS,
  DEFAULT_COMPLETION_TEMPERATURE,
  type LlmComplete,
  type OnUsage,
} from '../contracts.ts';
import { lazyComplete } from '../lazyComplete.ts';
import { type AskOnce, retryCutOffAnswers } from '../retryCutOffAnswers.ts';
import { createGoogleClient, type GoogleModelsClient } from './client.ts';
import { normaliseGoogleError } from './errors.ts';
import { buildThinkingConfig } from './thinking.ts';
import { normalizeGoogleUsage } from './usage.ts';

/**
 * Without a thinking budget, the model's own default applies. Without a timeout, the one from the
 * environment does, read again for each call.
 */
export function createGoogleComplete(
  apiKey: string,
  model: string,
  onUsage?: OnUsage,
  thinkingBudget?: number,
  timeoutMs?: number,
): LlmComplete {
  // Made outside the callback, so one client serves all calls of this completion.
  const client = createGoogleClient({ apiKey });
  return lazyComplete(apiKey, () =>
    Promise.resolve(createGoogleAsk(client, model, onUsage, thinkingBudget, timeoutMs)),
  );
}

export function createGoogleCompleteFromClient(
  ...binding: Parameters<typeof createGoogleAsk>
): LlmComplete {
  return retryCutOffAnswers(createGoogleAsk(...binding));
}

export function createGoogleAsk(
  client: GoogleModelsClient,
  model: string,
  onUsage?: OnUsage,
  thinkingBudget?: number,
  timeoutMs?: number,
): AskOnce {
  return async ({
    system,
    prompt,
    maxTokens = DEFAULT_COMPLETION_MAX_TOKENS,
    temperature = DEFAULT_COMPLETION_TEMPERATURE,
    jsonSchema,
  }) => {
    // An infinite limit is expressed by leaving the field out. The timeout is resolved here,
    // inside the call, so a changed environment applies to the next one.
    const config: GenerateContentConfig = {
      ...(maxTokens === Infinity ? {} : { maxOutputTokens: maxTokens }),
      temperature,
      httpOptions: { timeout: timeoutMs ?? resolveGoogleCallTimeoutMs() },
    };
    if (system) config.systemInstruction = system;
    if (jsonSchema) {
      config.responseMimeType = 'application/json';
      config.responseJsonSchema = jsonSchema.schema;
    }
    // Compared with undefined because 0 is a real setting that asks for no thinking.
    if (thinkingBudget !== undefined) {
      config.thinkingConfig = buildThinkingConfig(model, thinkingBudget) as ThinkingConfig;
    }
    try {
      const response = await client.models.generateContent({
        model,
        contents: [{ role: 'user', parts: [{ text: prompt }] }],
        config,
      });
      // Reported before the ending is looked at, so an attempt that was cut off is counted too.
      onUsage?.(normalizeGoogleUsage(response.usageMetadata));
      const ending = response.candidates?.[0]?.finishReason;
      // A normal end gives no interruption; any other reason is handed on together with the
      // partial text.
      return { text: response.text ?? '', interruption: ending === 'STOP' ? undefined : ending };
    } catch (failure) {
      throw normaliseGoogleError(failure);
    }
  };
}
