import type {
  Content,
  FinishReason,
  FunctionCall,
  GenerateContentParameters,
  GenerateContentResponse,
  GoogleGenAI,
} from '@google/genai';

import { withClass } from '../../../shared/llmErrors.ts';
import { discreetFetch } from '../discreetFetch.ts';
import { NoAnswer } from '../noAnswer.ts';
import { readGoogleFailure } from './errors.ts';
import type { GoogleUsage } from './usage.ts';

/** The parts of an answer that the program reads. */
export interface GoogleResponse {
  /** The text of the first candidate, without its thoughts. */
  readonly text?: string | undefined;
  /** The calls of the first candidate, in order. */
  readonly functionCalls?: readonly FunctionCall[] | undefined;
  readonly candidates?:
    | readonly { readonly content?: Content; readonly finishReason?: string }[]
    | undefined;
  readonly usageMetadata?: GoogleUsage | undefined;
}

/** What the program needs from a Gemini API client. */
export interface GoogleModelsClient {
  readonly models: {
    generateContent(request: GenerateContentParameters): Promise<GoogleResponse>;
  };
}

/** Returns the vendor's own client. No other host gets the key or the prompts. */
export async function loadVendorClient(
  apiKey: string,
  { baseUrl, ...options }: { baseUrl?: string | undefined; timeout?: number } = {},
): Promise<GoogleGenAI> {
  const { GoogleGenAI: Client } = await import('@google/genai');
  return new Client({
    apiKey,
    // Otherwise a variable meant for the vendor's other platform would decide where the key is sent.
    vertexai: false,
    httpOptions: { fetch: discreetFetch(fetch), ...(baseUrl ? { baseUrl } : {}), ...options },
  });
}

/**
 * Wraps the vendor's client so that failures can be distinguished. Its own errors have no code and the
 * raw reply as their message, and a blocked prompt looks like a successful answer without content.
 */
export function createGoogleClient(options: {
  apiKey: string;
  /** Defaults to `GOOGLE_GEMINI_BASE_URL`, or else to the vendor's own address. */
  baseUrl?: string | undefined;
}): GoogleModelsClient {
  const { apiKey, baseUrl } = options;
  let made: GoogleGenAI | undefined;
  return {
    models: {
      async generateContent(request) {
        const { config } = request;
        // The vendor's client leaves a listener on every signal that it receives.
        const call = new AbortController();
        const abort = (): void => call.abort();
        config?.abortSignal?.addEventListener('abort', abort);
        if (config?.abortSignal?.aborted) abort();
        try {
          made ??= await loadVendorClient(apiKey, { baseUrl });
          const own = { ...request, config: { ...config, abortSignal: call.signal } };
          return readAnswer(await made.models.generateContent(own));
        } catch (failure) {
          throw readGoogleFailure(failure, apiKey);
        } finally {
          config?.abortSignal?.removeEventListener('abort', abort);
        }
      },
    },
  };
}

/** Reads the parts directly, because the client's own getters write warnings to the console. */
function readAnswer(response: GenerateContentResponse): GoogleResponse {
  const { candidates, usageMetadata, promptFeedback } = response;
  if (!candidates?.length) {
    const { blockReason } = promptFeedback ?? {};
    throw blockReason ? refusal(blockReason) : new NoAnswer('Gemini gave no answer');
  }
  const [{ content, finishReason = '' } = {}] = candidates;
  const parts = content?.parts ?? [];
  if (parts.length === 0 && BLOCKED.has(finishReason)) throw refusal(finishReason);
  return {
    text: parts.map((part) => (part.thought ? '' : (part.text ?? ''))).join(''),
    functionCalls: parts.flatMap(({ functionCall }) => functionCall ?? []),
    candidates,
    usageMetadata,
  };
}

/** An answer without text that ends for one of these reasons must not be mistaken for silence. */
const BLOCKED: ReadonlySet<string> = new Set<`${FinishReason}`>([
  'SAFETY',
  'RECITATION',
  'BLOCKLIST',
  'PROHIBITED_CONTENT',
  'SPII',
]);

const refusal = (reason: string): Error =>
  withClass(new NoAnswer(`Gemini gave no answer (${reason})`), 'REFUSED');
