/*
 * Turns a short definition into a tool that every provider's loop can call. The definition's `run`
 * returns a plain result, which is converted here into content blocks.
 */
import { z, type ZodRawShape } from 'zod';

import type { UnknownRecord } from '../../shared/input.ts';
import type { ToolResult } from './toolResult.ts';
import type { KelvoTool, RegistryDeps, ToolContentResult } from './toolTypes.ts';

interface ToolDefinition {
  readonly name: string;
  readonly description: string;
  /** Defaults stand in the fields' descriptions alone: not every provider's loop checks arguments. */
  readonly input: ZodRawShape;
  readonly gated?: boolean;
  /** Passes on how many hits there were. */
  readonly counted?: boolean;
  run(args: UnknownRecord, deps: RegistryDeps): Promise<ToolResult>;
}

export function defineTool({
  input,
  gated = false,
  counted = false,
  run,
  ...tool
}: ToolDefinition): KelvoTool {
  return {
    ...tool,
    gated,
    inputSchema: z.strictObject(input),
    // The arguments aren't checked against the schema here, so `run` must cope with missing or
    // mistyped ones.
    async execute(args, deps = {}) {
      const { resultCount, ...result } = await run(args, deps);
      const content = contentOf(result);
      // Compared with undefined so that a count of 0 is passed on too.
      return counted && resultCount !== undefined ? { ...content, resultCount } : content;
    },
  };
}

function contentOf({ ok, text, errorCode, media }: ToolResult): ToolContentResult {
  // The text comes first even if there is an image, as `ToolContentResult` promises.
  return {
    content: [{ type: 'text', text }, ...(media ? [{ type: 'image' as const, ...media }] : [])],
    isError: !ok,
    ...(errorCode && { errorCode }),
  };
}
