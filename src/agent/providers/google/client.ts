import type {
  Content,
  FunctionCall,
  GenerateContentParameters,
  GenerateContentResponse,
  GoogleGenAI,
} from '@google/genai';

import { maskedError } from '../../../shared/failureText.ts';
import { asRecord, parseJson, textField } from '../../../shared/input.ts';
import { maskSecrets } from '../../../shared/maskSecrets.ts';
import { isApiError } from '../apiErrors.ts';
import type { GoogleUsage } from './usage.ts';

/** What the program reads of an answer. */
export interface GoogleResponse {
  /** The first candidate's text, without its thoughts. */
  readonly text?: string | undefined;
  /** The first candidate's calls, in order. */
  readonly functionCalls?: readonly FunctionCall[] | undefined;
  readonly candidates?: readonly { readonly content?: Content }[] | undefined;
  readonly usageMetadata?: GoogleUsage | undefined;
}

/** What the program needs of a client for the Gemini API. */
export interface GoogleModelsClient {
  readonly models: {
    generateContent(request: GenerateContentParameters): Promise<GoogleResponse>;
  };
}

/**
 * The vendor's client with failures that can be told apart: its own carry the raw reply as their
 * message and no code, and a refused prompt comes back as a good answer without any content.
 */
export function createGoogleClient(options: {
  apiKey: string;
  /** Else `GOOGLE_GEMINI_BASE_URL`, else the vendor's own address. */
  baseUrl?: string | undefined;
}): GoogleModelsClient {
  const { apiKey, baseUrl } = options;
  let made: GoogleGenAI | undefined;
  const load = async (): Promise<GoogleGenAI> => {
    const { GoogleGenAI: Client } = await import('@google/genai');
    return new Client({
      apiKey,
      // Otherwise a variable of the vendor's other platform would decide where the key goes.
      vertexai: false,
      ...(baseUrl ? { httpOptions: { baseUrl } } : {}),
    });
  };
  return {
    models: {
      async generateContent(request) {
        const { config } = request;
        // The vendor's client leaves a listener on every signal that it gets.
        const call = new AbortController();
        const abort = (): void => call.abort();
        config?.abortSignal?.addEventListener('abort', abort);
        if (config?.abortSignal?.aborted) abort();
        try {
          made ??= await load();
          const own = { ...request, config: { ...config, abortSignal: call.signal } };
          return readAnswer(await made.models.generateContent(own));
        } catch (failure) {
          throw readFailure(failure, apiKey);
        } finally {
          config?.abortSignal?.removeEventListener('abort', abort);
        }
      },
    },
  };
}

/** Reads the parts itself, since the client's own getters write warnings to the console. */
function readAnswer(response: GenerateContentResponse): GoogleResponse {
  const { candidates, usageMetadata, promptFeedback } = response;
  if (!candidates?.length) {
    throw new Error(`Gemini gave no answer (${promptFeedback?.blockReason ?? 'no reason given'})`);
  }
  const parts = candidates[0]?.content?.parts ?? [];
  return {
    text: parts.map((part) => (part.thought ? '' : (part.text ?? ''))).join(''),
    functionCalls: parts.flatMap(({ functionCall }) => functionCall ?? []),
    candidates,
    usageMetadata,
  };
}

/** An error with the API's own message, its HTTP status and the most telling of its codes. */
function readFailure(failure: unknown, apiKey: string): Error {
  const error = isApiError(failure) ? asRecord(parseJson(failure.message))['error'] : undefined;
  const message = textField(error, 'message');
  if (!isApiError(failure) || message === undefined) return maskedError(failure, [apiKey]);
  const { status } = failure;
  const details = asRecord(error)['details'];
  const detail = (name: string): string | undefined =>
    Array.isArray(details)
      ? details.map((one) => textField(one, name)).find((text) => text !== undefined)
      : undefined;
  const wait = detail('retryDelay');
  return Object.assign(
    new Error(
      status === 429 && isShort(wait)
        ? `Too many requests for now, again in ${wait}.`
        : maskSecrets(message, [apiKey]),
    ),
    {
      status,
      code: detail('reason') === 'API_KEY_INVALID' ? 'API_KEY_INVALID' : textField(error, 'status'),
    },
  );
}

const SHORT_WAIT_S = 120;

/**
 * The API tells of billing whenever it refuses a call for its rate. One that is over in a moment must
 * not read as an account without credit, which stops automatic runs until the engineer acts.
 */
function isShort(retryDelay: string | undefined): boolean {
  return retryDelay !== undefined && Number.parseFloat(retryDelay) <= SHORT_WAIT_S;
}
