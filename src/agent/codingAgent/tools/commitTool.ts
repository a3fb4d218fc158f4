import * as z from 'zod';

import { defineTool } from '../../../core/tools/defineTool.ts';
import type { KelvoTool } from '../../../core/tools/toolTypes.ts';
import { isSecretRepoPath } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { errorText } from '../../../shared/errors.ts';
import { textField } from '../../../shared/input.ts';
import type { ToolResult } from '../../../shared/toolResult.ts';
import { FIND_UNIGNORED } from './changes.ts';
import { refusal, type Workbench } from './workbench.ts';

/** What git would add, as it is now. Repositories inside have a slash at the end. */
const LIST_NEW = 'git ls-files -o --exclude-standard -z';

/** Prints which of its arguments have only now been created. Others have been moved. */
const FIND_CREATED = `
gone=$(git diff-index --no-renames --diff-filter=D HEAD)
for path; do
  case $gone in *" $(git hash-object -- "$path") "*) ;; *) printf '%s\\0' "$path" ;; esac
done`;

/**
 * Its arguments are the message and what to leave out. Prints the commit's name if there is one, the number of
 * files in it and the branch, then the new ones among them, and after an empty line what is still open, for example
 * in submodules or outside a sparse checkout.
 */
const COMMIT = String.raw`
message=$1
shift
marked=$(git diff --name-only --diff-filter=U -z | xargs -0 grep -lE '^(<{7}|>{7})' -- /dev/null)
[ ! "$marked" ] || { echo "Not committed: these files still have conflict markers: $marked" >&2; exit 1; }
add() { git add -A -- . "$@"; }
# Somebody else may be using git at this moment.
add "$@" 2> /dev/null || { sleep 1; add "$@"; } || exit
files=$(git diff --cached --name-only | wc -l)
merge=$(git rev-parse --git-path MERGE_HEAD)
sha=
if [ "$files" -gt 0 ] || [ -e "$merge" ]; then
  git commit -q --no-verify -m "$message" && sha=$(git rev-parse --short HEAD) || exit
fi
# During a rebase, no branch is checked out until it ends.
place=$(git symbolic-ref -q HEAD || git rev-parse -q --verify REBASE_HEAD)
printf '%s %d %s\n' "$sha" "$files" "$place"
git -c core.quotePath=false diff-tree --root -r -c --no-commit-id --name-only --diff-filter=A HEAD
echo
git -c core.quotePath=false diff --name-only
`;

/** Git would advise the agent to remove the lock, also while the engineer writes a message for their own commit. */
const IS_LOCKED = /\/index\.lock': File exists/;

export function commitTool(bench: Workbench): KelvoTool {
  const { sandbox, record, changes, queue, engineer } = bench;
  return defineTool({
    name: 'mcp__kelvo__commit',
    description:
      'Commits every change of the worktree on its branch, except new files that often hold passwords, such as .env, and renamed ones that git ignored. Never pushes.',
    input: { message: z.string().describe('The commit message.') },
    async run(args): Promise<ToolResult> {
      const message = textField(args, 'message') ?? '';
      const find = async (script: string, args: readonly string[] = []) =>
        (await sandbox.run(script, { args })).split('\0').filter(Boolean);
      const found = await find(LIST_NEW);
      const suspects = found.filter(isSecretRepoPath);
      const created = suspects.length > 0 ? await find(FIND_CREATED, suspects) : [];
      const unignored = await find(`${LIST_NEW} | ${FIND_UNIGNORED}`);
      const secrets = [...new Set([...created, ...unignored])];
      const inside = found.flatMap((path) => (path.endsWith('/') ? path.slice(0, -1) : []));
      const without = [...secrets, ...inside].map((path) => `:(exclude,top,literal)${path}`);
      const output = await sandbox.commit(COMMIT, message, ...without).catch((error: unknown) => {
        if (!IS_LOCKED.test(errorText(error))) throw error;
        return undefined;
      });
      if (output === undefined) {
        return refusal(
          `Not committed: ${engineer} seems to be using git in the worktree. Try again later. If it still fails, tell them, but leave git's lock alone.`,
        );
      }
      const [result = '', ...lines] = output.split('\n');
      const [sha = '', count, place] = result.split(' ');
      const end = lines.indexOf('');
      const leftOut =
        listed(
          'Not in it, because such files often hold passwords, or git ignored them before (stage one that has none, if others need it)',
          secrets,
        ) +
        listed(
          'Not in it, because they are git repositories themselves, outside the sparse checkout, or only just changed',
          [...inside, ...lines.slice(end + 1).filter(Boolean)],
        );
      if (!sha) {
        const text = `Nothing to commit: the worktree has no changes.${leftOut}`;
        return { ok: true, text };
      }
      record({ type: 'commit', message, sha, files: Number(count) });
      queue.defer(() => changes.absorb());
      // What somebody has staged is committed, but nobody should overlook a password there.
      const isHarmless = (path: string) => Number(!isSecretRepoPath(path));
      const added = lines.slice(0, end).toSorted((a, b) => isHarmless(a) - isHarmless(b));
      const where = place ? '' : ' on no branch';
      const text = `Committed ${sha}${where}: ${message}${listed('New files in it', added)}${leftOut}`;
      return { ok: true, text };
    },
  });
}

const MAX_LISTED = 20;

/** Returns a line with the first paths, or nothing if there are none. */
function listed(what: string, paths: readonly string[]): string {
  if (paths.length === 0) return '';
  const more = paths.length > MAX_LISTED ? ` and ${paths.length - MAX_LISTED} more` : '';
  return `\n${what}: ${paths.slice(0, MAX_LISTED).join(', ')}${more}.`;
}
