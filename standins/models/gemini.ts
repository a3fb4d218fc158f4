/** The Gemini API: content generation. */
import {
  type AnswerUsage,
  type JsonSchema,
  type ModelAnswer,
  type ModelAsk,
  textsIn,
} from './answers.ts';
import type { HttpReply, SeenRequest } from './scriptedServer.ts';

/** Added to each function call, as by Gemini 3. It must be sent back unchanged. */
export const THOUGHT_SIGNATURE = 'c2lnbmF0dXJlIG9mIGEgdGhvdWdodA==';

/**
 * Puts the text and the calls as parts into one candidate. Unlike in `anthropicAnswer`, the ending
 * stays `STOP` when there are calls, so a client has to find them by looking at the parts.
 */
export function geminiAnswer({
  text,
  calls = [],
  usage = {},
  ending = 'STOP',
}: ModelAnswer): HttpReply {
  // Ids count from `call-0` in every answer, so they are unique only within one. The first call
  // alone carries the signature.
  const parts = [
    ...(text === undefined ? [] : [{ text }]),
    ...calls.map(({ name, args = {} }, index) => ({
      functionCall: { id: `call-${index}`, name, args },
      ...(index === 0 ? { thoughtSignature: THOUGHT_SIGNATURE } : {}),
    })),
  ];
  return {
    status: 200,
    body: {
      candidates: [{ content: { role: 'model', parts }, finishReason: ending, index: 0 }],
      usageMetadata: geminiUsage(usage),
      modelVersion: 'standin',
    },
  };
}

/**
 * `input` already includes the cached tokens, so the total leaves `cached` out: input 100, cached
 * 60, output 20 and thinking 5 make 125. Thinking has a field of its own here, whereas
 * `anthropicAnswer` adds it to the output. Cached and thinking counts of 0 are omitted, so a
 * client must cope with missing fields.
 */
function geminiUsage({ input = 0, cached = 0, output = 0, thinking = 0 }: AnswerUsage) {
  return {
    promptTokenCount: input,
    ...(cached ? { cachedContentTokenCount: cached } : {}),
    candidatesTokenCount: output,
    ...(thinking ? { thoughtsTokenCount: thinking } : {}),
    totalTokenCount: input + output + thinking,
  };
}

/** A prompt that the safety filter blocked: a successful status, but no candidates. */
export function geminiBlocked(reason = 'PROHIBITED_CONTENT'): HttpReply {
  return {
    status: 200,
    body: { promptFeedback: { blockReason: reason }, usageMetadata: { promptTokenCount: 9 } },
  };
}

const RPC = 'type.googleapis.com/google.rpc';

/**
 * The code goes out twice, as the HTTP status and in the body, next to its symbolic name.
 * `details` is left out entirely if there are none.
 */
export function failure(
  code: number,
  status: string,
  message: string,
  details?: unknown,
): HttpReply {
  return {
    status: code,
    headers: { 'content-type': 'application/json; charset=UTF-8' },
    body: { error: { code, message, status, ...(details ? { details } : {}) } },
  };
}

/** Failures in the API's own words. */
export const geminiFailures = {
  // A wrong key gets 400 here, not 401, and the same symbolic name as other invalid requests.
  // Besides the message, only `reason` in the details identifies it.
  invalidKey: () =>
    failure(400, 'INVALID_ARGUMENT', 'API key not valid. Please pass a valid API key.', [
      {
        '@type': `${RPC}.ErrorInfo`,
        reason: 'API_KEY_INVALID',
        domain: 'googleapis.com',
        metadata: { service: 'generativelanguage.googleapis.com' },
      },
    ]),
  blockedKey: () =>
    failure(
      403,
      'PERMISSION_DENIED',
      'Your API key was reported as leaked. Please use another API key.',
    ),
  // Also 400, but `FAILED_PRECONDITION` separates it from a wrong key.
  blockedCountry: () =>
    failure(400, 'FAILED_PRECONDITION', 'User location is not supported for the API use.'),
  /** Too many requests for a moment. The message mentions billing anyway. */
  rateLimited: (retryDelay = '32s', span = 'PerMinute') =>
    failure(
      429,
      'RESOURCE_EXHAUSTED',
      'You exceeded your current quota, please check your plan and billing details. * Quota exceeded for metric: generativelanguage.googleapis.com/generate_content_free_tier_requests, limit: 10\nPlease retry in 32.1s.',
      [
        {
          '@type': `${RPC}.QuotaFailure`,
          violations: [{ quotaId: `GenerateRequests${span}PerProjectPerModel-FreeTier` }],
        },
        { '@type': `${RPC}.RetryInfo`, retryDelay },
      ],
    ),
  // Has the code and status of `rateLimited`, but no details: without a `RetryInfo`, nothing
  // suggests that waiting helps.
  outOfCredits: () =>
    failure(
      429,
      'RESOURCE_EXHAUSTED',
      'Your prepayment credits are depleted. Please go to AI Studio to manage your project and billing.',
    ),
  unknownModel: (model: string) =>
    failure(
      404,
      'NOT_FOUND',
      `models/${model} is not found for API version v1beta, or is not supported for generateContent. Call ListModels to see the list of available models and their supported methods.`,
    ),
  overloaded: () => failure(503, 'UNAVAILABLE', 'The model is overloaded. Please try again later.'),
  internal: () => failure(500, 'INTERNAL', 'An internal error has occurred. Please retry.'),
  cacheWithToolConfig: () =>
    failure(
      400,
      'INVALID_ARGUMENT',
      'CachedContent can not be used with GenerateContent request setting system_instruction, tools or tool_config.\n\nProposed fix: move those values to CachedContent from GenerateContent request.',
    ),
};

/**
 * A part can be text, a file or the answer to a function call, so any of the fields may be
 * missing.
 */
interface GeminiPart {
  text?: string;
  inlineData?: { mimeType?: string; data?: string };
  functionResponse?: { response?: { content?: string } };
}

/**
 * The body is cast to this and not validated, so everything is optional and `readGemini` has to
 * handle gaps.
 */
interface GeminiBody {
  contents?: { role?: string; parts?: GeminiPart[] }[];
  systemInstruction?: { parts?: GeminiPart[] };
  tools?: { functionDeclarations?: { name: string }[] }[];
  toolConfig?: { functionCallingConfig?: { allowedFunctionNames?: string[] } };
  generationConfig?: { responseJsonSchema?: JsonSchema; responseSchema?: JsonSchema };
}

export function readGemini({ path, json }: SeenRequest): ModelAsk | undefined {
  // The model is named in the path, not in the body: `/v1beta/models/abc:generateContent` gives
  // `abc`. A path that ends in `:streamGenerateContent` does not match and is left unanswered
  // here.
  const model = /\/models\/([^/:]+):generateContent$/.exec(path)?.[1];
  if (!model) return undefined;
  const body = (json ?? {}) as GeminiBody;
  // Excludes `model` instead of asking for `user`, so contents without a role count as well.
  const sent = (body.contents ?? [])
    .filter(({ role }) => role !== 'model')
    .flatMap(({ parts }) => parts ?? []);
  // Audio and images both come as `inlineData`, and the MIME type decides. Audio without data and
  // a function response without `content` give an empty string, so neither drops out of its list.
  // If both schema fields are set, `responseJsonSchema` wins. The other one may write its types in
  // capitals, such as `OBJECT`, which `exampleOf` accepts because it lowercases them.
  return {
    model,
    system: textsIn(body.systemInstruction?.parts ?? []).join(''),
    userTexts: textsIn(sent),
    audio: sent.flatMap(({ inlineData }) =>
      inlineData?.mimeType?.startsWith('audio/') ? [inlineData.data ?? ''] : [],
    ),
    hasImage: sent.some(({ inlineData }) => inlineData?.mimeType?.startsWith('image/')),
    tools: (body.tools ?? [])
      .flatMap(({ functionDeclarations }) => functionDeclarations ?? [])
      .map(({ name }) => name),
    forcedTool: body.toolConfig?.functionCallingConfig?.allowedFunctionNames?.[0],
    toolResults: sent.flatMap(({ functionResponse }) =>
      functionResponse ? [functionResponse.response?.content ?? ''] : [],
    ),
    schema: body.generationConfig?.responseJsonSchema ?? body.generationConfig?.responseSchema,
  };
}
