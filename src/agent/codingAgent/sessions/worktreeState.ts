/**
 * What a session needs to know about its worktree. Each function takes a single script, because starting the
 * sandbox takes longer than git does.
 */
import type { CodingSessionRecord } from '../record/codingSession.ts';
import type { InWorktree } from '../sandbox/inWorktree.ts';

type SessionStart = Pick<
  CodingSessionRecord,
  'worktreePath' | 'repoPath' | 'baseSha' | 'baseBranch'
>;

/**
 * Sets `base` to the commit since which everything is the session's own work, also if it has merged what others
 * did. The arguments are the commit at which it started, and its base branch, or nothing in a new project.
 */
const FIND_BASE = `
base=$1
if [ "$2" ]; then
  heads=$(git for-each-ref --format='%(objectname)' refs/heads/main refs/remotes/origin/main "refs/heads/$2" "refs/remotes/origin/$2")
  # In the middle of a merge, too.
  base=$(for tip in MERGE_HEAD HEAD; do git merge-base $tip "$1" $heads; done 2> /dev/null |
    xargs git merge-base --independent | head -n 1)
  base=\${base:-$1}
fi
`;

/** In the order in which the script prints it. */
export interface WorktreeReview {
  /** The branch that is checked out, if there is one. */
  readonly branch: string | undefined;
  /** How many commits the last run has made. */
  readonly newCommits: number;
  /** How many there are since the session began, and how many files differ. */
  readonly commits: number;
  readonly filesChanged: number;
}

/**
 * Returns what has been committed since a run and its session began, without what others did. Rejects if git
 * fails.
 */
export async function reviewWorktree(
  inWorktree: InWorktree,
  { worktreePath, repoPath, baseSha, baseBranch = 'main' }: SessionStart,
  headAtStart = 'HEAD',
): Promise<WorktreeReview> {
  const args = [baseSha ?? 'HEAD', repoPath === null ? '' : baseBranch, headAtStart];
  const output = await inWorktree(worktreePath, REVIEW, { args });
  const [branch, ...counts] = output.split('\n');
  const [newCommits = 0, commits = 0, filesChanged = 0] = counts.map(
    (count) => Number.parseInt(count, 10) || 0,
  );
  return { branch: branch || undefined, newCommits, commits, filesChanged };
}

const REVIEW = `${FIND_BASE}
git symbolic-ref -q --short HEAD || echo
git rev-list --count HEAD "^$3" "^$base" -- && git rev-list --count "$base..HEAD" -- || exit
git diff-tree -r -M --name-only "$base" HEAD -- | wc -l
`;

const MAX_DIFF_BYTES = 8 * 1024 * 1024;
const DIFF_MS = 2 * 60_000;

interface WorktreeStart {
  /** The current commit, if there is one. */
  readonly head: string | undefined;
  readonly diff: string;
}

/**
 * Returns the session's own changes, for the next run to read. Files that git doesn't know are only named, first:
 * there may be thousands, or passwords among them. Files that have or had a filter are shown as git stores them: the
 * engineer's own git may have decrypted them, and a run can have lifted the rule.
 */
export async function worktreeDiff(
  inWorktree: InWorktree,
  { worktreePath, repoPath, baseSha, baseBranch = 'main' }: SessionStart,
): Promise<WorktreeStart> {
  const args = [baseSha ?? '', repoPath === null ? '' : baseBranch, `${MAX_DIFF_BYTES}`];
  const output = await inWorktree(worktreePath, DIFF, { args, timeoutMs: DIFF_MS });
  const [, head, diff = ''] = /^([0-9a-f]{40,64})?\n([^]*)$/.exec(output) ?? [];
  return { head, diff };
}

/** While the list of files is lines, a byte that no name contains stands for the line feeds in names. */
const DIFF = String.raw`
git rev-parse -q --verify HEAD || echo
[ "$1" ] || exit 0
${FIND_BASE}
tmp=$(mktemp -d) && trap 'rm -rf "$tmp"' EXIT || exit
filtered() {
  git check-attr -z --stdin "$@" filter < "$tmp/changed" | tr '\0\n' '\n\1' |
    awk 'NR % 3 == 1 { file = $0 } NR % 3 == 0 && !/^(unspecified|unset|lfs)$/ { print file }' |
    tr '\n\1' '\0\n'
}
{
  cp -p "$(git rev-parse --git-path index)" "$tmp/index" && export GIT_INDEX_FILE="$tmp/index" &&
    git diff-files -0 --diff-filter=u --name-only -z > "$tmp/changed" &&
    GIT_INDEX_FILE=$tmp/base git read-tree "$base" &&
    { filtered; GIT_INDEX_FILE=$tmp/base filtered --cached; } > "$tmp/filtered" &&
    git update-index --assume-unchanged -z --stdin < "$tmp/filtered" &&
    git diff --no-color --no-ext-diff --no-textconv --submodule=short --ignore-submodules=dirty "$base" -- > "$tmp/diff"
} || { echo '(the diff could not be read)'; exit 0; }
git -c core.quotePath=false ls-files -o --exclude-standard --directory --no-empty-directory |
  awk 'NR <= 20 { print "?? " $0 } END { if (NR > 20) print "?? and " NR - 20 " more" }'
head -c "$3" "$tmp/diff"
`;
