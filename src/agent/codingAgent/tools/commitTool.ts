import * as z from 'zod';

import { defineTool } from '../../../core/tools/defineTool.ts';
import type { KelvoTool } from '../../../core/tools/toolTypes.ts';
import { textField } from '../../../shared/input.ts';
import type { ToolResult } from '../../../shared/toolResult.ts';
import { ADD_ALL } from './addAll.ts';
import type { Workbench } from './workbench.ts';

/**
 * Commits everything, and prints the number of files, the commit's name, and what is left: repositories
 * inside this one, and submodules with changes of their own.
 */
const COMMIT = `
${ADD_ALL} || exit
files=$(git -c core.quotePath=true diff --cached --name-only | wc -l)
[ "$files" -eq 0 ] || git -c core.hooksPath=/dev/null commit -q --no-verify -m "$1" || exit
printf '%d\\0%s\\0' "$files" "$(git rev-parse --short HEAD)"
git ls-files -o --exclude-standard -z
git diff --name-only -z
`;

export function commitTool({ run, record, changes, queue }: Workbench): KelvoTool {
  return defineTool({
    name: 'mcp__kelvo__commit',
    description: 'Commits every change of the worktree on its branch. Never pushes.',
    input: { message: z.string().describe('The commit message.') },
    async run(args): Promise<ToolResult> {
      const message = textField(args, 'message') ?? '';
      const [files, sha = '', ...left] = (await run(COMMIT, { args: [message] })).split('\0');
      const nested = left.filter(Boolean).map((path) => path.replace(/\/$/, ''));
      const leftOut =
        nested.length > 0
          ? `\nNot in it, because they are git repositories themselves: ${nested.join(', ')}.`
          : '';
      if (files === '0') {
        const text = `Nothing to commit: the worktree has no changes.${leftOut}`;
        return { ok: true, text };
      }
      record({ type: 'commit', message, sha, files: Number(files) });
      queue.defer(() => changes.absorb());
      return { ok: true, text: `Committed ${sha}: ${message}${leftOut}` };
    },
  });
}
