import type Anthropic from '@anthropic-ai/sdk';

import {
  DEFAULT_COMPLETION_MAX_TOKENS,
  type LlmComplete,
  type OnUsage,
  type ToolLoopUsage,
} from '../contracts.ts';
import { lazyComplete } from '../lazyComplete.ts';
import { loadPatientFetch } from '../patientFetch.ts';

/** What the completion needs of the Messages API's client. */
export interface MessagesClient {
  readonly messages: {
    create(request: Anthropic.MessageCreateParamsNonStreaming): PromiseLike<Anthropic.Message>;
  };
}

/** Without an explicit time-out the client refuses requests for more than some 21,000 tokens. */
const DEFAULT_TIMEOUT_MS = 600_000;

export function createAnthropicComplete(
  apiKey: string,
  model: string,
  onUsage?: OnUsage,
  timeoutMs = DEFAULT_TIMEOUT_MS,
): LlmComplete {
  return lazyComplete(apiKey, async () => {
    const { default: Client } = await import('@anthropic-ai/sdk');
    const fetch = await loadPatientFetch();
    const client = new Client({
      apiKey,
      timeout: timeoutMs,
      maxRetries: 0,
      fetch,
      // Else a variable of the environment could have it print what is said in a meeting.
      logLevel: 'warn',
    });
    return createCompleteFromClient(client, model, onUsage);
  });
}

/** Failures are the client's own: their messages have the classifier's words already. */
export function createCompleteFromClient(
  client: MessagesClient,
  model: string,
  onUsage?: OnUsage,
): LlmComplete {
  return async ({ system, prompt, maxTokens = DEFAULT_COMPLETION_MAX_TOKENS, jsonSchema }) => {
    const message = await client.messages.create({
      model,
      max_tokens: maxTokens,
      ...(system ? { system } : {}),
      messages: [{ role: 'user', content: prompt }],
      ...(jsonSchema
        ? { output_config: { format: { type: 'json_schema', schema: jsonSchema.schema } } }
        : {}),
    });
    if (message.usage) onUsage?.(usageOf(message.usage));
    return message.content.map((block) => (block.type === 'text' ? block.text : '')).join('');
  };
}

function usageOf(usage: Anthropic.Usage): ToolLoopUsage {
  const { cache_read_input_tokens: reads, cache_creation_input_tokens: writes } = usage;
  return {
    inputTokens: usage.input_tokens ?? 0,
    outputTokens: usage.output_tokens ?? 0,
    ...(reads == null ? {} : { cacheReadInputTokens: reads }),
    ...(writes == null ? {} : { cacheCreationInputTokens: writes }),
  };
}
