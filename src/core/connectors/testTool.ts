import * as z from 'zod';

import type { KelvoTool, ToolContentResult } from '../tools/toolTypes.ts';

/** Returns a tool that answers with these results in turn, and then keeps repeating the last one. */
export function testTool(name: string, ...results: readonly ToolContentResult[]) {
  let calls = 0;
  const tool: KelvoTool = {
    name,
    description: '',
    inputSchema: z.object({}),
    gated: false,
    execute: async () => results[Math.min(calls++, results.length - 1)]!,
  };
  return { tool, calls: () => calls };
}

export function textResult(text: string, more: Partial<ToolContentResult> = {}): ToolContentResult {
  return { content: [{ type: 'text', text }], ...more };
}
