import type {
  Content,
  FunctionCallingConfigMode,
  GenerateContentConfig,
  ThinkingConfig,
  ToolConfig,
} from '@google/genai';

import { failureText } from '../../../shared/failureText.ts';
import { toGeminiFunctionDeclarations } from '../../tools/toGeminiFunctionDeclarations.ts';
import { resultImages, resultText } from '../../tools/toolTypes.ts';
import type { ToolLoopRequest } from '../contracts.ts';
import type { Conversation, LastRequest, ModelTurn } from '../toolLoop/conversation.ts';
import type { GoogleModelsClient, GoogleResponse } from './client.ts';
import { buildThinkingConfig } from './thinking.ts';
import { normalizeGoogleUsage } from './usage.ts';

export interface GeminiTurn extends ModelTurn {
  readonly response: GoogleResponse;
}

/** The limits that apply to every request of a run. */
interface CallGuards {
  readonly timeoutMs: number;
  /** Undefined leaves it to the model. */
  readonly thinkingBudget: number | undefined;
  readonly signal: AbortSignal;
}

export function createGeminiConversation(
  client: GoogleModelsClient,
  request: ToolLoopRequest,
  guards: CallGuards,
): Conversation<GeminiTurn> {
  const contents: Content[] = [firstTurn(request)];
  const head = headConfig(request);

  /**
   * Built for the model that the request is sent to, because a fallback model may need another setting.
   */
  const withCallGuards = (config: GenerateContentConfig, model: string): GenerateContentConfig => ({
    ...config,
    httpOptions: { timeout: guards.timeoutMs },
    abortSignal: guards.signal,
    ...(guards.thinkingBudget === undefined
      ? {}
      : { thinkingConfig: buildThinkingConfig(model, guards.thinkingBudget) as ThinkingConfig }),
  });

  return {
    async ask(model, last) {
      const send = (config: GenerateContentConfig): Promise<GoogleResponse> =>
        client.models.generateContent({ model, contents, config: withCallGuards(config, model) });
      if (!last) return readTurn(await send(head));
      const response = await send({ ...head, toolConfig: lastToolConfig(last) }).catch(
        (failure: unknown) => {
          if (!head.cachedContent || !refusesToolConfig(failure)) throw failure;
          // In that case the prompt has to be enough; it names the tool too.
          return send(head);
        },
      );
      return readTurn(response);
    },

    addReplies({ response, calls }, replies) {
      contents.push(
        echoOf(response) ?? {
          role: response.candidates?.[0]?.content?.role ?? 'model',
          parts: calls.map(({ name, args }) => ({ functionCall: { name, args } })),
        },
        {
          role: 'user',
          parts: [
            ...replies.map((reply, index) => {
              const { id, name = '' } = response.functionCalls?.[index] ?? {};
              const content = resultText(reply);
              return { functionResponse: { ...(id ? { id } : {}), name, response: { content } } };
            }),
            // Only the newest models accept an image inside the response itself.
            ...replies
              .flatMap(resultImages)
              .map(({ data, mimeType }) => ({ inlineData: { data, mimeType } })),
          ],
        },
      );
    },

    addDemand({ response, text }, tool) {
      const prose = echoOf(response) ?? (text ? { role: 'model', parts: [{ text }] } : undefined);
      if (prose) contents.push(prose);
      const demand = `Deliver your final output now by calling the ${tool} tool.`;
      contents.push({ role: 'user', parts: [{ text: demand }] });
    },
  };
}

/** The image stays in the first turn, so that it is part of what later requests have in common. */
function firstTurn({ userPrompt, frame }: ToolLoopRequest): Content {
  const parts: Content['parts'] = [{ text: userPrompt }];
  if (frame) parts.push({ inlineData: { mimeType: frame.mediaType, data: frame.base64 } });
  return { role: 'user', parts };
}

/** The instructions and tools, or the cache that already contains them. */
function headConfig({
  cachedContent,
  systemPrompt,
  tools,
}: ToolLoopRequest): GenerateContentConfig {
  if (cachedContent) return { cachedContent };
  const functionDeclarations = toGeminiFunctionDeclarations(tools);
  return {
    ...(systemPrompt ? { systemInstruction: systemPrompt } : {}),
    ...(functionDeclarations.length > 0 ? { tools: [{ functionDeclarations }] } : {}),
  };
}

function lastToolConfig({ force }: LastRequest): ToolConfig {
  const mode = (force ? 'ANY' : 'NONE') as FunctionCallingConfigMode;
  return { functionCallingConfig: { mode, ...(force && { allowedFunctionNames: [force] }) } };
}

function refusesToolConfig(failure: unknown): boolean {
  const text = failureText(failure);
  return /cached.?content/i.test(text) && /tool_?config/i.test(text);
}

function readTurn(response: GoogleResponse): GeminiTurn {
  const { text = '', functionCalls = [], candidates, usageMetadata } = response;
  const ending = candidates?.[0]?.finishReason;
  return {
    response,
    text,
    // Any text next to the model's calls is only notes to itself.
    textParts: text && functionCalls.length === 0 ? [text] : [],
    calls: functionCalls.map(({ name = '', args = {} }) => ({ name, args })),
    interruption: functionCalls.length > 0 || ending === 'STOP' ? undefined : ending,
    usage: normalizeGoogleUsage(usageMetadata),
  };
}

/** Returns the model's own turn unchanged. Newer models reject it without its thought signatures. */
function echoOf({ candidates }: GoogleResponse): Content | undefined {
  const content = candidates?.[0]?.content;
  return content?.parts?.length ? content : undefined;
}
