/** The OpenAI API: responses and audio transcription. */
import {
  type AnswerUsage,
  type JsonSchema,
  type ModelAnswer,
  type ModelAsk,
  textsIn,
} from './answers.ts';
import type { HttpReply, SeenRequest } from './scriptedServer.ts';

/**
 * Text comes before the calls in the output. Ids count from zero within each answer, so the second
 * call is fc_1 with the call_id call_1, and the next response starts again at call_0.
 */
export function openaiAnswer({ text, calls = [], usage = {}, ending }: ModelAnswer): HttpReply {
  // Only undefined means that there is no message. An empty string still produces one, with empty
  // text.
  const content = text === undefined ? [] : [{ type: 'output_text', text, annotations: [] }];
  return openaiResponse(
    [
      ...(content.length === 0 ? [] : [message(content)]),
      ...calls.map(({ name, args = {} }, index) => ({
        type: 'function_call',
        id: `fc_${index}`,
        call_id: `call_${index}`,
        name,
        arguments: JSON.stringify(args),
        status: 'completed',
      })),
    ],
    usage,
    ending,
  );
}

/** A structured answer that the model refused to write. */
export function openaiRefusal(refusal: string): HttpReply {
  // The refusal takes the place of the text part inside an ordinary message, so the response
  // itself still counts as completed.
  return openaiResponse([message([{ type: 'refusal', refusal }])]);
}

/** A response that failed despite a successful HTTP status. */
export function openaiFailedResponse(code: string, text: string): HttpReply {
  // Starts from an empty, completed response and overwrites its status and error. The spread must
  // come first, or the defaults would win. The HTTP status stays 200, so a client only notices the
  // failure by reading the body.
  const reply = openaiResponse([]);
  return {
    ...reply,
    body: {
      ...(reply.body as Record<string, unknown>),
      status: 'failed',
      error: { code, message: text },
    },
  };
}

function message(content: readonly unknown[]) {
  return { type: 'message', id: 'msg_0', role: 'assistant', status: 'completed', content };
}

function openaiResponse(
  output: readonly unknown[],
  { input = 0, cached = 0, output: out = 0, thinking = 0 }: AnswerUsage = {},
  /** Why it ended too early. */
  ending?: string,
): HttpReply {
  // Any non-empty ending makes the response incomplete and becomes the reason. Cached tokens are a
  // part of the input and thinking is a part of the output: input 100, cached 40, output 20 and
  // thinking 5 give 25 output tokens and a total of 125.
  return {
    status: 200,
    body: {
      id: 'resp_0',
      object: 'response',
      created_at: 0,
      status: ending ? 'incomplete' : 'completed',
      error: null,
      incomplete_details: ending ? { reason: ending } : null,
      model: 'standin',
      output,
      usage: {
        input_tokens: input,
        input_tokens_details: { cached_tokens: cached },
        output_tokens: out + thinking,
        output_tokens_details: { reasoning_tokens: thinking },
        total_tokens: input + out + thinking,
      },
    },
  };
}

interface SpokenSegment {
  readonly start: number;
  readonly end: number;
  readonly speaker: string;
  readonly text: string;
}

/** A transcription with a letter for the speaker of each segment. */
export function openaiTranscript(segments: readonly SpokenSegment[]): HttpReply {
  // The duration is the end of the last segment, so segments must be in order of time. An empty
  // list gives a duration of 0 and empty text.
  return {
    status: 200,
    body: {
      task: 'transcribe',
      duration: segments.at(-1)?.end ?? 0,
      text: segments.map(({ text }) => text).join(' '),
      segments: segments.map((segment, index) => ({
        type: 'transcript.text.segment',
        id: `seg_${index}`,
        ...segment,
      })),
    },
  };
}

/** Returns a transcription request as a normal question, which asks for the segments of its audio. */
export function readTranscription({ path, body }: SeenRequest): ModelAsk | undefined {
  if (!path.endsWith('/audio/transcriptions')) return undefined;
  // The upload holds other form data before the audio, so the slice starts at the RIFF tag that
  // opens a WAV file. If there is no tag, indexOf returns -1, which Math.max turns into 0, and the
  // whole body is used.
  const wav = body.subarray(Math.max(0, body.indexOf('RIFF')));
  // The schema lets a prepared answer recognise the question, and its text is then JSON that
  // segmentsIn can read.
  return {
    model: '',
    system: '',
    userTexts: [],
    audio: [wav.toString('base64')],
    tools: [],
    toolResults: [],
    schema: { type: 'object', properties: { segments: { type: 'array' } } },
  };
}

export function segmentsIn({ text = '{}' }: ModelAnswer): readonly SpokenSegment[] {
  // An answer without text, or with JSON that has no segments, gives an empty list, which is a
  // silent recording. Text that isn't JSON throws.
  return (JSON.parse(text) as { segments?: SpokenSegment[] }).segments ?? [];
}

function failure(
  status: number,
  type: string,
  code: string | null,
  text: string,
  param: string | null = null,
): HttpReply {
  // All four fields are sent even when they are null. The param is null unless the failure names a
  // form field, as unreadableFile does.
  return { status, body: { error: { message: text, type, param, code } } };
}

/** Failures in the API's own words. */
export const openaiFailures = {
  // Each entry is a function, so every use builds a reply of its own.
  invalidKey: () =>
    failure(
      401,
      'invalid_request_error',
      'invalid_api_key',
      'Incorrect API key provided: sk-wrong***********0000. You can find your API key in your account settings.',
    ),
  blockedCountry: () =>
    failure(
      403,
      'request_forbidden',
      'unsupported_country_region_territory',
      'Country, region, or territory not supported',
    ),
  rateLimited: () =>
    failure(
      429,
      'requests',
      'rate_limit_exceeded',
      'Rate limit reached on requests per min (RPM): Limit 3, Used 3, Requested 1. Please try again in 20s.',
    ),
  // Shares the status 429 with rateLimited, so only the type and code tell a client that waiting
  // won't help.
  outOfCredits: () =>
    failure(
      429,
      'insufficient_quota',
      'insufficient_quota',
      'You exceeded your current quota, please check your plan and billing details.',
    ),
  unknownModel: (model: string) =>
    failure(
      404,
      'invalid_request_error',
      'model_not_found',
      `The model \`${model}\` does not exist or you do not have access to it.`,
    ),
  temperature: () =>
    failure(
      400,
      'invalid_request_error',
      null,
      "Unsupported parameter: 'temperature' is not supported with this model.",
    ),
  effort: () =>
    failure(
      400,
      'invalid_request_error',
      'unsupported_value',
      "Unsupported value: 'reasoning.effort' does not support 'none' with this model.",
    ),
  unreadableFile: () =>
    failure(
      400,
      'invalid_request_error',
      'invalid_value',
      'Audio file might be corrupted or unsupported',
      'file',
    ),
  overloaded: () =>
    failure(
      503,
      'server_error',
      null,
      'The engine is currently overloaded, please try again later.',
    ),
  internal: () =>
    failure(
      500,
      'server_error',
      null,
      'The server had an error while processing your request. Sorry about that!',
    ),
};

interface InputItem {
  type?: string;
  role?: string;
  content?: string | { type: string; text?: string }[];
  /** Set on a tool's call. */
  output?: string | { type: string; text?: string }[];
}

interface ResponsesBody {
  model?: string;
  instructions?: string;
  input?: string | InputItem[];
  tools?: { type: string; name?: string }[];
  tool_choice?: { name?: string };
  text?: { format?: { schema?: JsonSchema } };
}

/**
 * Serves the local server too, which tries it after the chat completions.
 */
export function readOpenAI({ path, json }: SeenRequest): ModelAsk | undefined {
  if (!path.endsWith('/responses')) return undefined;
  const body = (json ?? {}) as ResponsesBody;
  // A plain string becomes one item without a role, which the filter below then counts as the
  // user's.
  const items = typeof body.input === 'string' ? [{ content: body.input }] : (body.input ?? []);
  // Only named functions count as tools, so built-in ones are dropped. A tool_choice that is a
  // string, such as 'auto', has no name and forces nothing. Tool outputs have no role and pass the
  // user filter, but add no text as they lack content. An output in parts is joined: 'a' and 'b'
  // give one result, 'ab'.
  return {
    model: body.model ?? '',
    system: body.instructions ?? '',
    userTexts: items
      .filter(({ role = 'user' }) => role === 'user')
      .flatMap(({ content = [] }) => (typeof content === 'string' ? [content] : textsIn(content))),
    audio: [],
    tools: (body.tools ?? []).flatMap(({ type, name }) =>
      type === 'function' && name ? [name] : [],
    ),
    forcedTool: body.tool_choice?.name,
    toolResults: items.flatMap(({ output }) =>
      Array.isArray(output) ? textsIn(output).join('') : (output ?? []),
    ),
    schema: body.text?.format?.schema,
  };
}
