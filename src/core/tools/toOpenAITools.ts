import type { FunctionTool } from 'openai/resources/responses/responses';
import * as z from 'zod';

import { type KelvoTool, shortToolName } from './toolTypes.ts';

/** Returns one function of the Responses API per tool, in order. */
export function toOpenAITools(tools: readonly KelvoTool[]): FunctionTool[] {
  return tools.map(({ name, description, inputSchema }) => {
    const { $schema: _dialect, ...parameters } = z.toJSONSchema(inputSchema, { io: 'input' });
    // Strict mode would make every field required.
    return { type: 'function', name: shortToolName(name), description, parameters, strict: false };
  });
}
