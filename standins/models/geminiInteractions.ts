/** The Gemini API: interactions, by which a model uses a browser. */
import type { ModelAnswer } from './answers.ts';
import type { HttpReply } from './scriptedServer.ts';

let lastId = 0;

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
