import * as z from 'zod';

import { defineTool } from '../../../core/tools/defineTool.ts';
import type { KelvoTool } from '../../../core/tools/toolTypes.ts';
import { textField, textsOf } from '../../../shared/input.ts';
import type { ToolResult } from '../../../shared/toolResult.ts';
import type { Workbench } from './workbench.ts';

/** The tool that asks the engineer a question. */
export const ASK_TOOL = 'mcp__kelvo__ask_zarn';

export function askTool(bench: Workbench): KelvoTool {
  const { answer, record, engineer } = bench;
  return defineTool({
    name: ASK_TOOL,
    description: `Asks ${engineer} ONE question, when the work needs a fact or a decision that is not in the ticket, Confluence or past meetings. Do not guess at product decisions.`,
    input: {
      question: z.string(),
      options: z
        .array(z.string())
        .optional()
        .describe(
          `Short answers that ${engineer} can pick with one tap, when the choice is between a few.`,
        ),
      recommendation: z.string().optional().describe('The answer that you would pick.'),
    },
    async run(args): Promise<ToolResult> {
      const question = textField(args, 'question') ?? '';
      const options = textsOf(args['options']).filter(Boolean);
      const recommendation = textField(args, 'recommendation') ?? '';
      const words = await answer({
        question,
        ...(options.length > 0 && { options }),
        ...(recommendation && { recommendation }),
      });
      record({ type: 'question', question, answer: words });
      return { ok: true, text: words };
    },
  });
}
