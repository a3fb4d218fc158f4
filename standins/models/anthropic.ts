/** The Anthropic Messages API, with complete or streamed answers. */
import { randomUUID } from 'node:crypto';

import { type JsonSchema, type ModelAnswer, type ModelAsk, textsIn } from './answers.ts';
import type { HttpReply, SeenRequest } from './scriptedServer.ts';

/**
 * Builds a complete message: the text first, if there is one, then a `tool_use` block for each
 * call. With calls, the ending defaults to `tool_use`, which tells the client to run them and send
 * the results. An `ending` from the caller wins.
 */
export function anthropicAnswer({
  text,
  calls = [],
  usage = {},
  ending = calls.length > 0 ? 'tool_use' : 'end_turn',
}: ModelAnswer): HttpReply {
  // `input` includes cached and written tokens, but Anthropic's `input_tokens` does not, so both
  // are subtracted: 100 with 60 cached and 10 written leaves 30. Whoever sets `cached` or
  // `written` must set `input` to at least their sum, or the count turns negative.
  const { input = 0, cached = 0, written = 0, output = 0, thinking = 0 } = usage;
  return {
    status: 200,
    body: {
      // The agent SDK merges messages with the same id.
      id: `msg_${randomUUID()}`,
      type: 'message',
      role: 'assistant',
      model: 'standin',
      content: [
        ...(text === undefined ? [] : [{ type: 'text', text }]),
        ...calls.map(({ name, args = {} }) => ({
          type: 'tool_use',
          id: `toolu_${randomUUID()}`,
          name,
          input: args,
        })),
      ],
      stop_reason: ending,
      stop_sequence: null,
      usage: {
        input_tokens: input - cached - written,
        cache_read_input_tokens: cached,
        cache_creation_input_tokens: written,
        output_tokens: output + thinking,
      },
    },
  };
}

/**
 * What `anthropicStream` needs from the body that `anthropicAnswer` builds. The two are joined by
 * a cast, so they must be changed together.
 */
interface Message {
  content: readonly { type: string; text?: string; input?: unknown }[];
  stop_reason: string;
  usage: Readonly<Record<string, number>>;
}

/** Returns the same answer as the events of a stream, for clients that request one. */
export function anthropicStream(answer: HttpReply): HttpReply {
  // Needs a body from `anthropicAnswer`. One from `failure` has no `content`, and the loop below
  // would throw.
  const message = answer.body as Message;
  // The message opens without content, stop reason or output tokens, because the client gathers
  // these from the later events.
  const events: { type: string; [field: string]: unknown }[] = [
    {
      type: 'message_start',
      message: {
        ...message,
        content: [],
        stop_reason: null,
        usage: { ...message.usage, output_tokens: 0 },
      },
    },
  ];
  // Each block opens empty, gets everything in a single delta and closes; `index` ties the three
  // events together. The input of a tool travels as JSON text, which the client parses once the
  // block is complete.
  message.content.forEach((block, index) => {
    const isText = block.type === 'text';
    events.push(
      {
        type: 'content_block_start',
        index,
        content_block: isText ? { ...block, text: '' } : { ...block, input: {} },
      },
      {
        type: 'content_block_delta',
        index,
        delta: isText
          ? { type: 'text_delta', text: block.text }
          : { type: 'input_json_delta', partial_json: JSON.stringify(block.input) },
      },
      { type: 'content_block_stop', index },
    );
  });
  // The stop reason and the final token counts follow after the last block.
  events.push(
    {
      type: 'message_delta',
      delta: { stop_reason: message.stop_reason, stop_sequence: null },
      usage: message.usage,
    },
    { type: 'message_stop' },
  );
  // Keeps the status. An empty line ends each event, hence the two line breaks. `JSON.stringify`
  // escapes line breaks within texts, so `data` stays on one line.
  return {
    ...answer,
    headers: { 'content-type': 'text/event-stream' },
    body: events
      .map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`)
      .join(''),
  };
}

function failure(status: number, type: string, text: string): HttpReply {
  return { status, body: { type: 'error', error: { type, message: text }, request_id: 'req_0' } };
}

/** Failures in the API's own words. */
export const anthropicFailures = {
  invalidKey: () => failure(401, 'authentication_error', 'invalid x-api-key'),
  restrictedKey: () =>
    failure(
      403,
      'permission_error',
      'Your API key does not have permission to use the specified resource.',
    ),
  // Has the same status as `restrictedKey`; only the type and the message differ.
  blockedCountry: () => failure(403, 'forbidden', 'Request not allowed'),
  // Like `outOfCredits`, this has the status and type of a malformed request, so only the message
  // tells them apart.
  spendingLimit: () =>
    failure(
      400,
      'invalid_request_error',
      'You have reached your specified API usage limits. You will regain access on 2027-01-01 at 00:00 UTC.',
    ),
  outOfCredits: () =>
    failure(
      400,
      'invalid_request_error',
      'Your credit balance is too low to access the Anthropic API. Please go to Plans & Billing to upgrade or purchase credits.',
    ),
  rateLimited: () =>
    failure(
      429,
      'rate_limit_error',
      "This request would exceed your organization's rate limit of 50 requests per minute.",
    ),
  unknownModel: (model: string) => failure(404, 'not_found_error', `model: ${model}`),
  overloaded: () => failure(529, 'overloaded_error', 'Overloaded'),
  internal: () => failure(500, 'api_error', 'Internal server error'),
};

/**
 * One loose type for all kinds of blocks. It is recursive because a tool's result can itself
 * consist of blocks.
 */
interface Block {
  type: string;
  text?: string;
  /** Set on the result of a tool. */
  content?: string | Block[];
}

interface MessagesBody {
  model?: string;
  system?: string | Block[];
  messages?: { role: string; content: string | Block[] }[];
  tools?: { name: string }[];
  /**
   * The API has a name here only if one particular tool is forced, so `forcedTool` stays undefined
   * for `auto` and `any`.
   */
  tool_choice?: { name?: string };
  output_config?: { format?: { schema?: JsonSchema } };
}

/**
 * Returns undefined for any other endpoint.
 */
export function readAnthropic({ path, json }: SeenRequest): ModelAsk | undefined {
  if (!path.endsWith('/v1/messages')) return undefined;
  const body = (json ?? {}) as MessagesBody;
  // Tool results arrive in user messages too. They don't end up in `userTexts`, because their text
  // is in `content` and not in `text`.
  const sent = (body.messages ?? [])
    .filter(({ role }) => role === 'user')
    .flatMap(({ content }) => blocksOf(content));
  return {
    model: body.model ?? '',
    system: textsIn(blocksOf(body.system ?? [])).join('\n'),
    userTexts: textsIn(sent),
    audio: [],
    tools: (body.tools ?? []).map(({ name }) => name),
    forcedTool: body.tool_choice?.name,
    toolResults: sent
      .filter(({ type }) => type === 'tool_result')
      .map(({ content = [] }) => textsIn(blocksOf(content)).join('')),
    schema: body.output_config?.format?.schema,
  };
}

/**
 * Turns the API's short form, a plain string, into a single text block, so callers handle one form
 * only.
 */
function blocksOf(content: string | readonly Block[]): readonly Block[] {
  return typeof content === 'string' ? [{ type: 'text', text: content }] : content;
}
