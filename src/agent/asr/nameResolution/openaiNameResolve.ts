/*
 * Turns a system prompt, a user text and one JPEG frame into a single Responses API request, and
 * returns the text of the answer for parseNameMap to read. The outer factory only obtains a client
 * and hands each call to the inner one, which can also be given a client directly, as a test does.
 * Failures aren't caught here: they reject the returned promise, and resolveSpeakerNames then
 * keeps its utterances.
 */
import { THINKING_TOKENS } from '../../../core/providers/contracts.ts';
import { createOpenAIClient } from '../../../core/providers/openai/client.ts';
import type { ResponsesClient } from '../../../core/providers/openai/complete.ts';
import type { ModelId } from '../../../models/modelTable.ts';
import { RESOLVE_NAMES_JSON_SCHEMA } from './resolveNamesPrompt.ts';
import type { NameResolveCompletion } from './resolveSpeakerNames.ts';

interface OpenAINameResolveOptions {
  readonly model?: string | undefined;
  readonly maxOutputTokens?: number | undefined;
}

export const DEFAULT_RESOLVE_MODEL = 'gpt-5.6-luna' satisfies ModelId<'openai'>;
const DEFAULT_MAX_OUTPUT_TOKENS = 2000 + THINKING_TOKENS;

/** The engineer's own key pays, unless a `client` is passed in. */
export function createOpenAINameResolve(
  apiKey: string,
  options: OpenAINameResolveOptions & { readonly client?: ResponsesClient | undefined } = {},
): NameResolveCompletion {
  let client: Promise<ResponsesClient> | undefined;
  return async (call) => {
    // The promise is stored rather than the client, so calls that overlap while it is being
    // created share one client. None is created before the first call.
    client ??= options.client ? Promise.resolve(options.client) : createOpenAIClient({ apiKey });
    return await createOpenAINameResolveFromClient(await client, options)(call);
  };
}

export function createOpenAINameResolveFromClient(
  client: ResponsesClient,
  options: OpenAINameResolveOptions = {},
): NameResolveCompletion {
  const { model = DEFAULT_RESOLVE_MODEL, maxOutputTokens = DEFAULT_MAX_OUTPUT_TOKENS } = options;
  return async ({ system, userText, frameJpegBase64 }) => {
    const response = await client.responses.create({
      model,
      instructions: system,
      input: [
        {
          role: 'user',
          content: [
            { type: 'input_text', text: userText },
            {
              type: 'input_image',
              image_url: `data:image/jpeg;base64,${frameJpegBase64}`,
              detail: 'high',
            },
          ],
        },
      ],
      max_output_tokens: maxOutputTokens,
      text: { format: { type: 'json_schema', ...RESOLVE_NAMES_JSON_SCHEMA, strict: true } },
    });
    // An empty answer contains no JSON object, so parseNameMap finds no names and the labels stay.
    return response.output_text ?? '';
  };
}
