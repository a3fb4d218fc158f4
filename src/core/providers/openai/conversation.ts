import type { Responses } from 'openai/resources/responses/responses';

import type { ToolLoopUsage } from '../../../models/pricing.ts';
import { asRecord, parseJson } from '../../../shared/input.ts';
import {
  resultImages,
  resultText,
  shortToolName,
  type ToolContentResult,
} from '../../tools/toolTypes.ts';
import { toOpenAITools } from '../../tools/toOpenAITools.ts';
import type { ToolLoopRequest } from '../contracts.ts';
import { LOCAL_LOW_REASONING_KWARGS } from '../local/client.ts';
import type { Conversation, ModelTurn } from '../toolLoop/conversation.ts';
import { requireGoodEnd } from './errors.ts';
import { promptCacheKeyForSystem } from './promptCache.ts';

/** The part of the Responses API's client that runs use. */
export interface ResponsesToolLoopClient {
  readonly responses: {
    create(
      request: Responses.ResponseCreateParamsNonStreaming,
      options?: { readonly signal?: AbortSignal },
    ): PromiseLike<Responses.Response>;
  };
}

const UNSEEN_IMAGE =
  '[The image can’t be shown to you. Say that you could not see it, and describe nothing of it.]';

interface ResponsesTurn extends ModelTurn {
  readonly items: readonly Responses.ResponseFunctionToolCall[];
}

/** The API stores nothing between requests, so each one contains the whole conversation. */
export function createResponsesConversation(
  getClient: () => Promise<ResponsesToolLoopClient>,
  request: ToolLoopRequest,
  signal: AbortSignal,
): Conversation<ResponsesTurn> {
  const history: Responses.ResponseInputItem[] = [firstTurn(request)];
  const head = headOf(request);
  const { functions, hosted } = toolsOf(request);

  return {
    async ask(model, last) {
      // Nobody would read the results of a search after the last turn.
      const tools = last?.atLimit ? functions : [...functions, ...hosted];
      const client = await getClient();
      const response = await client.responses.create(
        {
          ...head,
          model,
          input: history,
          ...(tools.length > 0 ? { tools } : {}),
          ...(last && {
            tool_choice: last.force ? { type: 'function', name: last.force } : 'none',
          }),
        },
        // The vendor's client leaves a listener on the signal that it receives.
        { signal: AbortSignal.any([signal]) },
      );
      return readTurn(response);
    },

    addReplies({ items }, replies) {
      history.push(
        // Without its reasoning, the API rejects a call that still has its id.
        ...items.map(({ name, call_id, arguments: args }) => ({
          type: 'function_call' as const,
          name,
          call_id,
          arguments: args,
        })),
        ...replies.map((reply, index) => ({
          type: 'function_call_output' as const,
          call_id: items[index]?.call_id ?? '',
          output: outputOf(reply, request),
        })),
      );
    },

    addDemand({ text }) {
      // The request itself names the tool.
      if (text) history.push({ type: 'message', role: 'assistant', content: text });
    },
  };
}

function firstTurn({ userPrompt, frame }: ToolLoopRequest): Responses.ResponseInputItem {
  return {
    type: 'message',
    role: 'user',
    content: frame
      ? [
          { type: 'input_text', text: userPrompt },
          {
            type: 'input_image',
            image_url: `data:${frame.mediaType};base64,${frame.base64}`,
            detail: 'high',
          },
        ]
      : userPrompt,
  };
}

/**
 * A local server may only accept images in a question, and a model makes things up about images that it
 * can't see.
 */
function outputOf(reply: ToolContentResult, { providerLabel }: ToolLoopRequest) {
  const text = resultText(reply);
  const images = resultImages(reply);
  if (images.length === 0) return text;
  if (providerLabel === 'local') return `${text}\n${UNSEEN_IMAGE}`;
  return [
    { type: 'input_text' as const, text },
    ...images.map(({ data, mimeType }) => ({
      type: 'input_image' as const,
      image_url: `data:${mimeType};base64,${data}`,
      detail: 'auto' as const,
    })),
  ];
}

/** What all requests of a run have in common. */
function headOf({ systemPrompt, providerLabel, reasoningEffort }: ToolLoopRequest) {
  const common = { store: false, ...(systemPrompt ? { instructions: systemPrompt } : {}) };
  if (providerLabel === 'local') {
    return { ...common, chat_template_kwargs: LOCAL_LOW_REASONING_KWARGS };
  }
  const cacheKey = promptCacheKeyForSystem(systemPrompt);
  return {
    ...common,
    ...(cacheKey ? { prompt_cache_key: cacheKey } : {}),
    ...(reasoningEffort ? { reasoning: { effort: reasoningEffort } } : {}),
  };
}

/** The vendor's own web search replaces the program's, so the model never sees two. */
function toolsOf({ tools, webSearch, providerLabel }: ToolLoopRequest) {
  if (!webSearch || providerLabel === 'local') {
    return { functions: toOpenAITools(tools), hosted: [] };
  }
  return {
    functions: toOpenAITools(tools.filter(({ name }) => shortToolName(name) !== 'web_search')),
    hosted: [{ type: 'web_search' as const, search_context_size: webSearch.contextSize ?? 'low' }],
  };
}

function readTurn(response: Responses.Response): ResponsesTurn {
  requireGoodEnd(response);
  const output = response.output ?? [];
  const items = output.filter((item) => item.type === 'function_call');
  const textParts = output
    .flatMap((item) => (item.type === 'message' ? (item.content ?? []) : []))
    .flatMap((block) => (block.type === 'output_text' && block.text ? [block.text] : []));
  return {
    items,
    calls: items.map(({ name, arguments: args }) => ({ name, args: asRecord(parseJson(args)) })),
    text: textParts.join(''),
    textParts,
    // One without any text counts as no answer, not as half of one.
    interruption:
      textParts.length > 0 && items.length === 0 ? response.incomplete_details?.reason : undefined,
    usage: usageOf(response.usage),
  };
}

/** The API includes cached input in the count, but the two have different prices. */
export function usageOf(usage: Responses.ResponseUsage | undefined): ToolLoopUsage {
  const cached = usage?.input_tokens_details?.cached_tokens ?? 0;
  return {
    inputTokens: Math.max(0, (usage?.input_tokens ?? 0) - cached),
    outputTokens: usage?.output_tokens ?? 0,
    ...(cached > 0 ? { cacheReadInputTokens: cached } : {}),
  };
}
