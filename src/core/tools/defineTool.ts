import * as z from 'zod';

import type { UnknownRecord } from '../../shared/input.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import type { RegisteredToolName } from './definitions/access.ts';
import type { KelvoTool, RegistryDeps, ToolContentResult } from './toolTypes.ts';

/** A tool that has said what it looks into, as all of the registry have. */
export type RegisteredTool = KelvoTool & { readonly name: RegisteredToolName };

interface ToolDefinition<Name extends string> {
  readonly name: Name;
  readonly description: string;
  /** Defaults stand in the fields' descriptions alone: not every provider's loop checks arguments. */
  readonly input: z.ZodRawShape;
  readonly gated?: boolean;
  run(args: UnknownRecord, deps: RegistryDeps): Promise<ToolResult>;
}

export function defineTool<Name extends string>({
  input,
  gated = false,
  run,
  ...tool
}: ToolDefinition<Name>): KelvoTool & { readonly name: Name } {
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
