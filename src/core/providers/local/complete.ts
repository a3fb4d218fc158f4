import type {
  ChatCompletion,
  ChatCompletionCreateParamsNonStreaming,
} from 'openai/resources/chat/completions/completions';

import { type Env, envText } from '../../../shared/env.ts';
import {
  DEFAULT_COMPLETION_MAX_TOKENS,
  DEFAULT_COMPLETION_TEMPERATURE,
  type LlmComplete,
} from '../contracts.ts';
import { lazyComplete } from '../lazyComplete.ts';
import { normaliseOpenAIError } from '../openai/errors.ts';
import { createLocalClient, LOCAL_LOW_REASONING_KWARGS } from './client.ts';

/** Enough for the JSON answer, after any thinking that the model does despite its settings. */
const LOCAL_SCHEMA_MAX_TOKENS_FLOOR = 768;

/** The part of the chat-completions client that completions use. */
interface ChatClient {
  readonly chat: {
    readonly completions: {
      create(request: ChatCompletionCreateParamsNonStreaming): PromiseLike<ChatCompletion>;
    };
  };
}

/** Needs no key. The server answers with the model that it was started with. */
export function createLocalComplete(model: string, env: Env = process.env): LlmComplete {
  return lazyComplete(envText(env, 'KELVO_LOCAL_API_KEY') ?? '', async () => {
    const complete = createLocalChatComplete(await createLocalClient(env), model);
    // Without a limit, a model on the user's own machine might go on for minutes.
    return async (call) => {
      try {
        return { text: await complete(call) };
      } catch (failure) {
        throw normaliseOpenAIError(failure);
      }
    };
  });
}

/** Uses chat completions, because only there does the server make the model follow a JSON schema. */
export function createLocalChatComplete(client: ChatClient, model: string): LlmComplete {
  return async ({
    system,
    prompt,
    maxTokens = DEFAULT_COMPLETION_MAX_TOKENS,
    temperature = DEFAULT_COMPLETION_TEMPERATURE,
    jsonSchema,
  }) => {
    const request = {
      model,
      messages: [
        ...(system ? [{ role: 'system' as const, content: system }] : []),
        { role: 'user' as const, content: prompt },
      ],
      max_tokens: jsonSchema ? Math.max(maxTokens, LOCAL_SCHEMA_MAX_TOKENS_FLOOR) : maxTokens,
      temperature,
      chat_template_kwargs: LOCAL_LOW_REASONING_KWARGS,
      ...(jsonSchema
        ? { response_format: { type: 'json_schema' as const, json_schema: { ...jsonSchema } } }
        : {}),
    };
    const completion = await client.chat.completions.create(request);
    const content: unknown = completion.choices?.[0]?.message?.content;
    return typeof content === 'string' ? content : '';
  };
}
