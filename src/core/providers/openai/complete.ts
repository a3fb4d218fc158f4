/*
 * Asks an OpenAI model for one answer through the Responses API. A call becomes a request, `send`
 * drops settings that the model rejects, and `textOf` turns the response into text or an error.
 * Around that, a flex call may move to the standard tier, and errors are normalised last. The
 * reason for an incomplete answer is passed on, so that `retryCutOffAnswers` can act on it.
 */
import type { Responses } from 'openai/resources/responses/responses';

import type { ReasoningEffort } from '../../../models/modelTable.ts';
import { failureText } from '../../../shared/failureText.ts';
import {
  type CompletionCall,
  DEFAULT_COMPLETION_MAX_TOKENS,
  DEFAULT_COMPLETION_TEMPERATURE,
  type LlmComplete,
} from '../contracts.ts';
import { lazyComplete } from '../lazyComplete.ts';
import { type AskOnce, retryCutOffAnswers } from '../retryCutOffAnswers.ts';
import { createOpenAIClient } from './client.ts';
import { isFlexRetriableError, normaliseOpenAIError, requireGoodEnd } from './errors.ts';
import { promptCacheKeyForSystem } from './promptCache.ts';

/** The part of the Responses API's client that completions use. */
export interface ResponsesClient {
  readonly responses: {
    create(request: Responses.ResponseCreateParamsNonStreaming): PromiseLike<Responses.Response>;
  };
}

export interface OpenAICompleteOptions {
  /**
   * "flex" is cheaper but slow: calls wait in a queue, and go to the standard tier if there is no
   * capacity.
   */
  serviceTier?: 'flex' | undefined;
  reasoningEffort?: ReasoningEffort | undefined;
  timeoutMs?: number | undefined;
}

/** Flex requests wait in a queue and take long. */
const FLEX_CLIENT_TIMEOUT_MS = 900_000;

export function createOpenAIComplete(
  apiKey: string,
  model: string,
  options: OpenAICompleteOptions = {},
): LlmComplete {
  // An explicit timeout wins. Otherwise flex gets 900,000 ms, which is 15 minutes, and undefined
  // leaves the choice to `createOpenAIClient`.
  const timeoutMs =
    options.timeoutMs ?? (options.serviceTier === 'flex' ? FLEX_CLIENT_TIMEOUT_MS : undefined);
  return lazyComplete(apiKey, async () =>
    createOpenAIAsk(await createOpenAIClient({ apiKey, timeoutMs }), model, options),
  );
}

/**
 * For a client that already exists. Unlike `createOpenAIComplete`, it neither masks the key in
 * errors nor repeats calls after an outage.
 */
export function createOpenAICompleteFromClient(
  client: ResponsesClient,
  model: string,
  options?: OpenAICompleteOptions,
): LlmComplete {
  return retryCutOffAnswers(createOpenAIAsk(client, model, options));
}

export function createOpenAIAsk(
  client: ResponsesClient,
  model: string,
  { serviceTier, reasoningEffort }: OpenAICompleteOptions = {},
): AskOnce {
  return async (call) => {
    const request = {
      ...requestOf(call),
      model,
      ...(reasoningEffort ? { reasoning: { effort: reasoningEffort } } : {}),
      temperature: call.temperature ?? DEFAULT_COMPLETION_TEMPERATURE,
    };
    const attempt = async (tier: 'flex' | undefined) => {
      const response = await send(client, tier ? { ...request, service_tier: tier } : request);
      return { text: textOf(response), interruption: response.incomplete_details?.reason };
    };
    try {
      return await attempt(serviceTier).catch((failure: unknown) => {
        // The second attempt starts from the full request again, without a tier. If it fails too,
        // its own error is the one thrown.
        if (serviceTier === 'flex' && isFlexRetriableError(failure)) return attempt(undefined);
        throw failure;
      });
    } catch (failure) {
      // Has to stay outside the flex check, which looks at the client's original error.
      throw normaliseOpenAIError(failure);
    }
  };
}

function requestOf({ system, prompt, maxTokens, jsonSchema }: CompletionCall) {
  const limit = maxTokens ?? DEFAULT_COMPLETION_MAX_TOKENS;
  const cacheKey = promptCacheKeyForSystem(system);
  // Fields without a value are left out, not sent empty. An infinite limit is left out too, since
  // JSON has no way to write it.
  return {
    ...(system ? { instructions: system } : {}),
    input: prompt,
    ...(limit === Infinity ? {} : { max_output_tokens: limit }),
    ...(cacheKey ? { prompt_cache_key: cacheKey } : {}),
    ...(jsonSchema
      ? { text: { format: { type: 'json_schema' as const, ...jsonSchema, strict: true } } }
      : {}),
  };
}

/** Settings that some models reject. Those models get the request again without the setting. */
const OPTIONAL = ['temperature', 'reasoning'] as const;

async function send(
  client: ResponsesClient,
  request: Responses.ResponseCreateParamsNonStreaming,
): Promise<Responses.Response> {
  try {
    return await client.responses.create(request);
  } catch (failure) {
    const text = failureText(failure).toLowerCase();
    const isUnsupported = /not support|unsupported/.test(text);
    // Only a setting that is still in the request counts. If the text names both, the temperature
    // goes first.
    const rejected = OPTIONAL.find((name) => name in request && text.includes(name));
    if (!isUnsupported || !rejected) throw failure;
    // Each round removes one of the two settings, so the recursion ends after three requests at
    // most.
    const { [rejected]: _, ...rest } = request;
    return await send(client, rest);
  }
}

/**
 * Returns the text of the answer. A response can contain a failure or a refusal despite a successful
 * HTTP status.
 */
function textOf(response: Responses.Response): string {
  // Must come first, or a failed response would pass for an empty answer.
  requireGoodEnd(response);
  const blocks = (response.output ?? []).flatMap((item) =>
    item.type === 'message' ? (item.content ?? []) : [],
  );
  // One refusal outweighs any text beside it, because the caller would otherwise take a partial
  // text for the answer.
  const refusal = blocks.find((block) => block.type === 'refusal')?.refusal;
  if (refusal !== undefined) {
    throw new Error(`OpenAI refused the request (structured-output refusal): ${refusal}`);
  }
  return blocks.map((block) => (block.type === 'output_text' ? block.text : '')).join('');
}
