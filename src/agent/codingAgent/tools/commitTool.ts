import * as z from 'zod';

import { defineTool } from '../../../core/tools/defineTool.ts';
import type { KelvoTool } from '../../../core/tools/toolTypes.ts';
import { errorText } from '../../../shared/errors.ts';
import { textField } from '../../../shared/input.ts';
import type { ToolResult } from '../../../shared/toolResult.ts';
import { refusal, type Workbench } from './workbench.ts';

/**
 * Its argument is the message. Prints the commit's name, the number of files in it, and what is left out: new
 * repositories inside, which git would add as mere links without their files, and what is still open, for example
 * in submodules or outside a sparse checkout.
 */
const COMMIT = String.raw`
left=$(git -c core.quotePath=false ls-files -o --exclude-standard | sed -n 's|/$||p')
set -- "$1" .
while IFS= read -r path; do
  [ ! "$path" ] || set -- "$@" ":(exclude,top,literal)$path"
done <<END
$left
END
message=$1
shift
add() { git add -A -- "$@"; }
# A file as new as git's index goes through its filter again, which may not work here, although somebody has
# just staged it. Git trusts a newer index. It only compares seconds, so what has changed since becomes new too.
renew() {
  git ls-files --debug -z | perl -MTime::HiRes=lstat -0777 -ne '
    BEGIN { $written = (lstat shift)[9] }
    while (/\G(.*?)\0(?:  [^\n]*\n)  mtime: (\d+):(\d+)\n(?:  [^\n]*\n){3}/gs) {
      my ($name, $noted) = ($1, $2 + $3 / 1e9);
      my $time = (lstat $name)[9] or next;
      utime undef, undef, $name if int $time >= int $written && abs($time - $noted) > 1e-6;
    }' "$1"
  touch "$1"
}
add "$@" 2> /dev/null || { sleep 1; renew "$(git rev-parse --git-path index)"; add "$@"; } || exit
files=$(git diff --cached --name-only | wc -l)
merge=$(git rev-parse --git-path MERGE_HEAD)
[ "$files" -eq 0 ] && [ ! -e "$merge" ] || git commit -q --no-verify -m "$message" || exit
printf '%s %d\n%s\n' "$(git rev-parse --short HEAD)" "$files" "$left"
git -c core.quotePath=false diff --name-only
`;

/** Git would advise the agent to remove the lock, also while the engineer writes a message for their own commit. */
const IS_LOCKED = /\/index\.lock': File exists/;

export function commitTool(bench: Workbench): KelvoTool {
  const { sandbox, record, changes, queue, engineer } = bench;
  return defineTool({
    name: 'mcp__kelvo__commit',
    description: 'Commits every change of the worktree on its branch. Never pushes.',
    input: { message: z.string().describe('The commit message.') },
    async run(args): Promise<ToolResult> {
      const message = textField(args, 'message') ?? '';
      const output = await sandbox.commit(COMMIT, message).catch((error: unknown) => {
        if (!IS_LOCKED.test(errorText(error))) throw error;
        return undefined;
      });
      if (output === undefined) {
        return refusal(
          `Not committed: ${engineer} seems to be using git in the worktree. Try again later. If it still fails, tell them, but leave git's lock alone.`,
        );
      }
      const [result = '', ...left] = output.split('\n');
      const [sha = '', count] = result.split(' ');
      const files = Number(count);
      const paths = left.filter(Boolean);
      const leftOut =
        paths.length > 0
          ? `\nNot in it, because they are git repositories themselves, outside the sparse checkout, or only just changed: ${paths.join(', ')}.`
          : '';
      if (files === 0) {
        const text = `Nothing to commit: the worktree has no changes.${leftOut}`;
        return { ok: true, text };
      }
      record({ type: 'commit', message, sha, files });
      queue.defer(() => changes.absorb());
      return { ok: true, text: `Committed ${sha}: ${message}${leftOut}` };
    },
  });
}
