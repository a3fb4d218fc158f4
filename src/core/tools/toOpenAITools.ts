import type { FunctionTool } from 'openai/resources/responses/responses';
import * as z from 'zod';

import { type KelvoTool, shortToolName } from './toolTypes.ts';

/** One function of the Responses API for each tool, in order. */
export function toOpenAITools(tools: readonly KelvoTool[]): FunctionTool[] {
  return tools.map(({ name, description, inputSchema }) => {
    const { $schema: _dialect, ...parameters } = z.toJSONSchema(inputSchema, { io: 'input' });
    // Strict mode would want every field to be required.
    return { type: 'function', name: shortToolName(name), description, parameters, strict: false };
  });
}
