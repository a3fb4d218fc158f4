import { loadVendorClient } from '../../../core/providers/google/client.ts';
import { maskedError } from '../../../shared/failureText.ts';
import { asRecord, recordsOf, textField, type UnknownRecord } from '../../../shared/input.ts';

/** Text and images for the model. */
export type Content =
  | { readonly type: 'text'; readonly text: string }
  | {
      readonly type: 'image';
      readonly data: string;
      readonly mime_type: 'image/png' | 'image/jpeg';
    };

export const pngImage = (png: Buffer): Content => ({
  type: 'image',
  data: png.toString('base64'),
  mime_type: 'image/png',
});

/** What a turn adds to the conversation, which is stored by the vendor. */
export type InputItem =
  | Content
  | { readonly type: 'user_input'; readonly content: Content[] }
  | {
      readonly type: 'function_result';
      readonly call_id: string;
      readonly name: string;
      readonly result: Content[];
      readonly is_error?: true;
    };

export interface InteractionRequest {
  readonly model: string;
  readonly system_instruction: string;
  readonly input: InputItem[];
  readonly tools: [{ readonly type: 'computer_use'; readonly environment: 'browser' }];
  readonly generation_config: { readonly thinking_level: 'low' };
  readonly previous_interaction_id?: string;
}

/** Makes one call, and aborts it when the signal fires. */
export type CreateInteraction = (
  request: InteractionRequest,
  signal: AbortSignal,
) => Promise<unknown>;

export interface ActionCall {
  readonly id: string;
  readonly name: string;
  readonly args: UnknownRecord;
}

export interface InteractionReply {
  readonly id: string | undefined;
  readonly calls: readonly ActionCall[];
  readonly text: string;
  readonly inputTokens: number;
  /** Includes thinking. */
  readonly outputTokens: number;
}

export function readInteraction(response: unknown): InteractionReply {
  const usage = asRecord(asRecord(response)['usage']);
  const tokens = (name: string): number => {
    const count = usage[`total_${name}_tokens`];
    return typeof count === 'number' ? count : 0;
  };
  const steps = recordsOf(asRecord(response)['steps']);
  const texts = steps
    .filter(({ type }) => type === 'text' || type === 'model_output')
    // The text is either in the step itself or in its parts.
    .flatMap((step) => [step, ...recordsOf(step['content'])])
    .flatMap((part) => textField(part, 'text') ?? []);
  return {
    id: textField(response, 'id'),
    calls: steps
      .filter(({ type }) => type === 'function_call')
      .map((step) => ({
        id: String(step['id']),
        name: textField(step, 'name') ?? '',
        args: asRecord(step['arguments']),
      })),
    text: textField(response, 'output_text') || texts.join('\n'),
    inputTokens: tokens('input'),
    outputTokens: tokens('output') + tokens('thought'),
  };
}

/** Returns the same input with the page's screenshot as a JPEG. */
export function swapScreenshotsToJpeg(input: readonly InputItem[], jpeg: string): InputItem[] {
  const swap = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(swap);
    if (typeof value !== 'object' || value === null) return value;
    if (textField(value, 'type') === 'image') {
      return { type: 'image', data: jpeg, mime_type: 'image/jpeg' };
    }
    return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, swap(field)]));
  };
  return swap(input) as InputItem[];
}

/**
 * Returns a function that calls the vendor with the engineer's own key. It uses the given address,
 * otherwise `GOOGLE_GEMINI_BASE_URL`, otherwise the vendor's own address.
 */
export function createInteractions(apiKey: string, baseUrl?: string): CreateInteraction {
  return async (request, signal) => {
    try {
      const { interactions } = await loadVendorClient(apiKey, { baseUrl });
      // The run retries failed calls itself. These options only work when passed with the call.
      const options = { maxRetries: 0, signal };
      type Params = Parameters<typeof interactions.create>[0];
      return await interactions.create(request as Params, options);
    } catch (failure) {
      throw maskedError(failure, [apiKey]);
    }
  };
}
