/** A llama-server: its health route and the chat completions of its OpenAI-compatible API. */
import { type JsonSchema, type ModelAnswer, type ModelAsk, textsIn } from './answers.ts';
import type { HttpReply, SeenRequest } from './scriptedServer.ts';

/**
 * A call sets the finish reason to tool_calls, whatever ending says. Without calls, the tool_calls
 * field is absent and not an empty list.
 */
export function llamaAnswer({
  text = '',
  calls = [],
  usage = {},
  ending = 'stop',
}: ModelAnswer): HttpReply {
  // This API's usage has no separate count for thinking here, so it is added to the completion:
  // input 10, output 5 and thinking 3 give 8 completion tokens and 18 in total.
  const { input = 0, output = 0, thinking = 0 } = usage;
  return {
    status: 200,
    body: {
      id: 'chatcmpl-0',
      object: 'chat.completion',
      created: 0,
      model: 'standin',
      choices: [
        {
          index: 0,
          finish_reason: calls.length > 0 ? 'tool_calls' : ending,
          message: {
            role: 'assistant',
            content: text,
            ...(calls.length === 0
              ? {}
              : {
                  tool_calls: calls.map(({ name, args = {} }, index) => ({
                    id: `call_${index}`,
                    type: 'function',
                    function: { name, arguments: JSON.stringify(args) },
                  })),
                }),
          },
        },
      ],
      usage: {
        prompt_tokens: input,
        completion_tokens: output + thinking,
        total_tokens: input + output + thinking,
      },
    },
  };
}

export const llamaHealthy = (): HttpReply => ({ status: 200, body: { status: 'ok' } });

type Part = { type: string; text?: string; input_audio?: { data: string } };

/**
 * Every field is optional because the body is cast and not checked, so the reader has to supply
 * the defaults.
 */
interface ChatBody {
  model?: string;
  messages?: { role: string; content?: string | Part[] }[];
  tools?: { function: { name: string } }[];
  response_format?: { json_schema?: { schema?: JsonSchema } };
}

export function readChatCompletion({ path, json }: SeenRequest): ModelAsk | undefined {
  if (!path.endsWith('/chat/completions')) return undefined;
  const body = (json ?? {}) as ChatBody;
  // Brings both forms of content into one: a string becomes a single text part, a list is passed
  // on, and missing content gives no parts. The parts of all messages with the role end up in one
  // flat list, in the order sent.
  const partsFrom = (requestedRole: string): Part[] =>
    (body.messages ?? [])
      .filter(({ role }) => role === requestedRole)
      .flatMap(({ content = [] }) =>
        typeof content === 'string' ? [{ type: 'text', text: content }] : content,
      );
  // Kept in a variable because the user's parts are read twice, once for text and once for audio.
  const sent = partsFrom('user');
  return {
    model: body.model ?? '',
    system: textsIn(partsFrom('system')).join('\n'),
    userTexts: textsIn(sent),
    audio: sent.flatMap(({ input_audio: audio }) => (audio ? [audio.data] : [])),
    tools: (body.tools ?? []).map((tool) => tool.function.name),
    toolResults: textsIn(partsFrom('tool')),
    schema: body.response_format?.json_schema?.schema,
  };
}
