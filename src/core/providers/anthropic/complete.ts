/*
 * Turns a prompt into one request to the Messages API and the reply into text, with a mark if the
 * answer was interrupted. The core is createAnthropicAsk, which makes a single attempt; the two
 * functions before it wrap it for callers, one from an API key and one from an existing client.
 * Repeating an attempt is left to those wrappers, which is why an interruption is reported rather
 * than thrown.
 */
import type Anthropic from '@anthropic-ai/sdk';

import type { ToolLoopUsage } from '../../../models/pricing.ts';
import { foreignAnswer } from '../apiErrors.ts';
import { DEFAULT_COMPLETION_MAX_TOKENS, type LlmComplete, type OnUsage } from '../contracts.ts';
import { lazyComplete } from '../lazyComplete.ts';
import { type AskOnce, retryCutOffAnswers } from '../retryCutOffAnswers.ts';
import { createAnthropicClient } from './client.ts';
import { withAnthropicClass } from './errors.ts';

/** The part of the Messages API's client that completions use. */
export interface MessagesClient {
  readonly messages: {
    create(request: Anthropic.MessageCreateParamsNonStreaming): PromiseLike<Anthropic.Message>;
  };
}

export function createAnthropicComplete(
  apiKey: string,
  model: string,
  onUsage?: OnUsage,
): LlmComplete {
  // Passes a function, so lazyComplete decides when the client is created and its package loaded.
  return lazyComplete(apiKey, async () =>
    createAnthropicAsk(await createAnthropicClient(apiKey), model, onUsage),
  );
}

export function createCompleteFromClient(
  client: MessagesClient,
  model: string,
  onUsage?: OnUsage,
): LlmComplete {
  return retryCutOffAnswers(createAnthropicAsk(client, model, onUsage));
}

/** The API requires a limit, and this is the highest that all current models accept. */
const MAX_TOKENS = 64_000;

/** Rejects with the client's own errors, each with its class. */
export function createAnthropicAsk(
  client: MessagesClient,
  model: string,
  onUsage?: OnUsage,
): AskOnce {
  // A temperature in the request isn't picked up here, so it has no effect on this API.
  return async ({ system, prompt, maxTokens = DEFAULT_COMPLETION_MAX_TOKENS, jsonSchema }) => {
    const request: Anthropic.MessageCreateParamsNonStreaming = {
      model,
      max_tokens: Math.min(maxTokens, MAX_TOKENS),
      ...(system ? { system } : {}),
      messages: [{ role: 'user', content: prompt }],
      ...(jsonSchema
        ? { output_config: { format: { type: 'json_schema', schema: jsonSchema.schema } } }
        : {}),
    };
    let message: Anthropic.Message;
    // Covers only the request itself, so the errors thrown further down don't get a class from
    // here.
    try {
      message = await client.messages.create(request);
    } catch (failure) {
      throw withAnthropicClass(failure);
    }
    // The type promises content, but a server that isn't the API can answer with something else.
    // An empty list passes.
    if (!message.content) throw foreignAnswer();
    // Comes before the refusal check, so the tokens of a refused answer are reported too.
    if (message.usage) onUsage?.(usageOf(message.usage));
    const text = message.content.map((block) => (block.type === 'text' ? block.text : '')).join('');
    // A refusal after some text isn't thrown: the text is returned with "refusal" as its
    // interruption.
    if (!text && message.stop_reason === 'refusal') throw new Error('The model refused to answer.');
    const ending = message.stop_reason ?? '';
    return { text, interruption: INTERRUPTIONS.has(ending) ? ending : undefined };
  };
}

/** How an answer ends that isn't complete. */
const INTERRUPTIONS: ReadonlySet<string> = new Set<Anthropic.StopReason>([
  'max_tokens',
  'model_context_window_exceeded',
  'refusal',
  'schema_enforcement_failed',
]);

/**
 * Cache counts that are null or absent are left out, whereas a reported 0 is kept.
 */
function usageOf(usage: Anthropic.Usage): ToolLoopUsage {
  const { cache_read_input_tokens: reads, cache_creation_input_tokens: writes } = usage;
  return {
    inputTokens: usage.input_tokens ?? 0,
    outputTokens: usage.output_tokens ?? 0,
    ...(reads == null ? {} : { cacheReadInputTokens: reads }),
    ...(writes == null ? {} : { cacheCreationInputTokens: writes }),
  };
}
