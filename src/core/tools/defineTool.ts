import * as z from 'zod';

import type { UnknownRecord } from '../../shared/input.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import type { KelvoTool, RegistryDeps, ToolContentResult } from './toolTypes.ts';

interface ToolDefinition {
  readonly name: string;
  readonly description: string;
  /** Defaults stand in the fields' descriptions alone: not every provider's loop checks arguments. */
  readonly input: z.ZodRawShape;
  readonly gated?: boolean;
  run(args: UnknownRecord, deps: RegistryDeps): Promise<ToolResult>;
}

export function defineTool({ input, gated = false, run, ...tool }: ToolDefinition): KelvoTool {
  return {
    ...tool,
    gated,
    inputSchema: z.strictObject(input),
    execute: async (args, deps = {}) => contentOf(await run(args, deps)),
  };
}

/** The count goes along with every result: call budgets and the record of a run judge by it. */
function contentOf({ ok, text, media, ...outcome }: ToolResult): ToolContentResult {
  return {
    content: [{ type: 'text', text }, ...(media ? [{ type: 'image' as const, ...media }] : [])],
    isError: !ok,
    ...outcome,
  };
}
