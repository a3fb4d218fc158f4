import type { OnUsage } from '../../../core/providers/contracts.ts';
import { LOCAL_LOW_REASONING_KWARGS } from '../../../core/providers/local/client.ts';
import type { ToolLoopUsage } from '../../../models/pricing.ts';
import type { Env } from '../../../shared/env.ts';
import type { FetchFn } from '../../../shared/http.ts';
import { asRecord } from '../../../shared/input.ts';
import type { GeminiGenerate, GeminiGenerateRequest, GeneratePart } from '../types.ts';
import {
  DEFAULT_LOCAL_SERVER_URL,
  extractChatContent,
  firstChoice,
  postChat,
} from './llamaServer.ts';
import { requireWholeAnswer } from './requireWholeAnswer.ts';

/** The server always answers with the model that it was started with, whatever the request names. */
export const DEFAULT_LOCAL_MODEL = 'gemma';

/**
 * Enough for the transcript and the verdict, after any thinking that the model does despite its
 * settings.
 */
const DEFAULT_LOCAL_FUSED_MAX_TOKENS = 2048;

const LABEL = 'llama-server fused';

export interface LocalFusedGenerateOptions {
  env?: Env | undefined;
  /** Defaults to `KELVO_LLAMA_SERVER_URL`. */
  serverUrl?: string | undefined;
  /** Defaults to `KELVO_LOCAL_MODEL`. */
  model?: string | undefined;
  maxTokens?: number | undefined;
  fetchImpl?: FetchFn | undefined;
  onUsage?: OnUsage | undefined;
  /**
   * How strongly the server's adapter 0 applies to these calls. Defaults to the server's own setting.
   */
  loraScale?: number | undefined;
  /** How long a call may take. Defaults to two minutes. */
  timeoutMs?: number | undefined;
}

/**
 * Calls the local llama-server through the same port as the Gemini API, with exactly the same request.
 */
export function createLocalFusedGenerate(options: LocalFusedGenerateOptions = {}): GeminiGenerate {
  const {
    env = process.env,
    serverUrl = env['KELVO_LLAMA_SERVER_URL'] ?? DEFAULT_LOCAL_SERVER_URL,
    model = env['KELVO_LOCAL_MODEL'] ?? DEFAULT_LOCAL_MODEL,
    maxTokens = DEFAULT_LOCAL_FUSED_MAX_TOKENS,
    fetchImpl,
    onUsage,
    loraScale,
    timeoutMs,
  } = options;
  return async (request) => {
    const body = buildLocalChatBody(request, model, maxTokens, loraScale);
    const response = await postChat(serverUrl, body, LABEL, fetchImpl, timeoutMs);
    onUsage?.(normalizeLocalUsage(asRecord(response)['usage']));
    return requireWholeAnswer(
      extractChatContent(response, LABEL),
      firstChoice(response)['finish_reason'],
    );
  };
}

export function buildLocalChatBody(
  { system, parts, jsonSchema }: GeminiGenerateRequest,
  model: string,
  maxTokens: number,
  loraScale?: number,
): object {
  const { name, schema } = jsonSchema;
  return {
    model,
    messages: [
      ...(system?.trim() ? [{ role: 'system', content: system }] : []),
      { role: 'user', content: parts.map(chatPart) },
    ],
    temperature: 0,
    max_tokens: maxTokens,
    chat_template_kwargs: LOCAL_LOW_REASONING_KWARGS,
    response_format: { type: 'json_schema', json_schema: { name, schema } },
    ...(loraScale === undefined ? {} : { lora: [{ id: 0, scale: loraScale }] }),
  };
}

function chatPart(part: GeneratePart): object {
  if ('text' in part) return { type: 'text', text: part.text };
  const { mimeType, data } = part.inlineData;
  const [kind, subtype] = mimeType.split('/');
  return kind === 'audio'
    ? { type: 'input_audio', input_audio: { data, format: subtype === 'mpeg' ? 'mp3' : subtype } }
    : { type: 'image_url', image_url: { url: `data:${mimeType};base64,${data}` } };
}

export function normalizeLocalUsage(usage: unknown): ToolLoopUsage {
  const { prompt_tokens: input, completion_tokens: output } = asRecord(usage);
  return {
    inputTokens: typeof input === 'number' ? input : 0,
    outputTokens: typeof output === 'number' ? output : 0,
  };
}
