/** The Gemini API: interactions, through which a model uses a browser. */
import { type ModelAnswer, type ModelAsk, textsIn } from './answers.ts';
import type { HttpReply, SeenRequest } from './scriptedServer.ts';

/**
 * Shared by all servers in the process, and raised before each use, so the first id is
 * interaction-1 and no two answers carry the same one.
 */
let lastId = 0;

/**
 * Any call turns the status into requires_action, even when text comes with it. Only undefined
 * text is left out: an empty string still makes a model_output step, placed before the calls. If
 * lastId is 3, two calls get the ids call-3-0 and call-3-1.
 */
export function interactionAnswer({ text, calls = [], usage = {} }: ModelAnswer): HttpReply {
  lastId += 1;
  const { input = 0, output = 0, thinking = 0 } = usage;
  return {
    status: 200,
    body: {
      id: `interaction-${lastId}`,
      object: 'interaction',
      status: calls.length > 0 ? 'requires_action' : 'completed',
      steps: [
        ...(text === undefined
          ? []
          : [{ type: 'model_output', content: [{ type: 'text', text }] }]),
        ...calls.map(({ name, args = {} }, index) => ({
          type: 'function_call',
          id: `call-${lastId}-${index}`,
          name,
          arguments: args,
        })),
      ],
      usage: {
        total_input_tokens: input,
        total_output_tokens: output,
        total_thought_tokens: thinking,
      },
    },
  };
}

interface InputItem {
  readonly type: string;
  readonly text?: string;
  /** Set on a call. */
  readonly result?: readonly { readonly text?: string }[];
}

interface InteractionBody {
  readonly model?: string;
  readonly system_instruction?: string;
  readonly input?: readonly InputItem[];
  readonly tools?: readonly { readonly type: string }[];
}

/** Earlier turns aren't sent again, so the request only contains what is new. */
export function readInteraction({ path, json }: SeenRequest): ModelAsk | undefined {
  // Undefined tells the Google route to try its other readers.
  if (!path.endsWith('/interactions')) return undefined;
  const {
    model = '',
    system_instruction: system = '',
    input = [],
    tools = [],
  } = (json ?? {}) as InteractionBody;
  // Tools are known here by their type, not by a name. Each input item with a result gives one
  // joined string, and items without one add nothing.
  return {
    model,
    system,
    userTexts: textsIn(input),
    audio: [],
    tools: tools.map(({ type }) => type),
    toolResults: input.flatMap(({ result }) => (result ? [textsIn(result).join('')] : [])),
  };
}
