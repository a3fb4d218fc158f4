import * as z from 'zod';

import { defineTool } from '../../../core/tools/defineTool.ts';
import type { KelvoTool } from '../../../core/tools/toolTypes.ts';
import { textField } from '../../../shared/input.ts';
import type { ToolResult } from '../../../shared/toolResult.ts';
import { readablePath } from '../checkout/quotedPath.ts';
import { COMMIT } from '../checkout/scripts.ts';
import type { Workbench } from './workbench.ts';

export function commitTool({ copy, run, record, changes, queue }: Workbench): KelvoTool {
  return defineTool({
    name: 'mcp__kelvo__commit',
    description: 'Commits every change of the worktree on its branch. Never pushes.',
    input: { message: z.string().describe('The commit message.') },
    async run(args): Promise<ToolResult> {
      const message = textField(args, 'message') ?? '';
      await copy.read();
      const [sha = '', files = '', submodules = ''] = (
        await run(COMMIT, { args: [message] })
      ).split('\0');
      const left = submodules.split('\n').filter(Boolean).map(readablePath);
      const leftOut =
        left.length > 0
          ? `\nNot in it, because they are git repositories themselves: ${left.join(', ')}.`
          : '';
      if (files === '') {
        const text = `Nothing to commit: the worktree has no changes.${leftOut}`;
        return { ok: true, text };
      }
      record({ type: 'commit', message, sha, files: files.split('\n').length });
      queue.defer(() => changes.absorb());
      return { ok: true, text: `Committed ${sha}: ${message}${leftOut}` };
    },
  });
}
