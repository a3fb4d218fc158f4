import * as z from 'zod';

import { defineTool } from '../../../core/tools/defineTool.ts';
import type { KelvoTool } from '../../../core/tools/toolTypes.ts';
import { textField } from '../../../shared/input.ts';
import type { ToolResult } from '../../../shared/toolResult.ts';
import { ADD_CHANGED, changedFiles } from '../copy/addChanged.ts';
import { copyCheckout } from '../copy/checkout.ts';
import { lookAt } from '../copy/lookAt.ts';
import { plainPath, QUOTED } from '../copy/quotedPath.ts';
import type { Workbench } from './workbench.ts';

/**
 * Commits the files that it reads, and everything that has been added before. Prints the commit's name,
 * all of these files, and what is left: submodules with changes of their own.
 */
const COMMIT = `
gone=$2
${ADD_CHANGED}
files=$(git -c ${QUOTED} diff --cached --name-only)
[ ! "$files" ] || git -c core.hooksPath=/dev/null commit -q --no-verify -m "$1" || exit
printf '%s\\0%s\\0' "$(git rev-parse --short HEAD)" "$files"
git -c ${QUOTED} diff --name-only
`;

export function commitTool({ copy, run, record, changes, queue }: Workbench): KelvoTool {
  return defineTool({
    name: 'mcp__kelvo__commit',
    description: 'Commits every change of the worktree on its branch. Never pushes.',
    input: { message: z.string().describe('The commit message.') },
    async run(args): Promise<ToolResult> {
      const message = textField(args, 'message') ?? '';
      const look = await lookAt(copyCheckout(copy.sandbox));
      const { gone, others: input } = changedFiles(look);
      const [sha = '', files = '', submodules = ''] = (
        await run(COMMIT, { args: [message, gone], input })
      ).split('\0');
      const left = [...look.nested, ...submodules.split('\n').filter(Boolean)].map((path) =>
        Buffer.from(plainPath(path), 'latin1').toString().replace(/\/$/, ''),
      );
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
