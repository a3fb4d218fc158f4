import * as z from 'zod';

import type { UnknownRecord } from '../../shared/input.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import type { RegisteredToolName } from './definitions/access.ts';
import type { KelvoTool, RegistryDeps, ToolContentResult } from './toolTypes.ts';

/** A tool that has declared where it looks, as every tool in the registry must. */
export type RegisteredTool = KelvoTool & { readonly name: RegisteredToolName };

interface ToolDefinition<Name extends string> {
  readonly name: Name;
  readonly description: string;
  /**
   * Defaults are only mentioned in the fields' descriptions, because not every provider's loop checks
   * arguments.
   */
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

/** Every result includes the count, which call budgets and the record of a run depend on. */
function contentOf({ ok, text, media, ...outcome }: ToolResult): ToolContentResult {
  return {
    content: [{ type: 'text', text }, ...(media ? [{ type: 'image' as const, ...media }] : [])],
    isError: !ok,
    ...outcome,
  };
}
