import type { Checkout, Worktree } from '../checkout/checkout.ts';
import type { State } from '../checkout/state.ts';
/** Branches of the engineer's repository that keep a run's work which has no other place there. */
import { kelvoBranches } from '../git/refs.ts';
import { runSafeGit } from '../git/safeGit.ts';

/** Returns what the names of all refs begin with that a session's runs create. */
export const runName = (session: string) => `kelvo/${session}`;

/** Where the engineer's repository keeps what both sides contain. */
export const lastRef = (name: string) => `refs/${name}/last`;

/** Returns the branches that a session's runs have created besides the session's own. */
export async function sideBranches(repository: string, session: string): Promise<string[]> {
  const names = await kelvoBranches(repository);
  return names.filter((name) => name.startsWith(`${session}.`)).map(runName);
}

/** Has to be called once no run of the session can follow. */
export async function forgetRuns(repository: string, session: string): Promise<void> {
  const name = runName(session);
  await runSafeGit(repository, ['update-ref', '-d', lastRef(name)]).catch(() => undefined);
}

/**
 * Keeps a commit on a branch with this name, or with a number after it if the branch has other commits
 * or is checked out. `replaced` is a commit that doesn't count. Returns the branch's name.
 */
export async function keepOnBranch(
  worktree: Checkout,
  name: string,
  commit: string,
  replaced = '',
): Promise<string> {
  return (await worktree.run(KEEP, { args: [name, commit, replaced] })).trim();
}

const KEEP = `
name=$1
for number in $(seq 2 99); do
  old=$(git rev-parse -q --verify "refs/heads/$name")
  [ "$old" = "$2" ] && echo "$name" && exit
  if [ ! "$old" ] || [ "$old" = "$3" ] || git merge-base --is-ancestor "$old" "$2"; then
    git branch -q -f --no-track "$name" "$2" 2> /dev/null && echo "$name" && exit
  fi
  name=$1.$number
done
echo "No branch could be created for $2" >&2
exit 1
`;

/**
 * Returns a commit that a person can use. A state itself only says what a checkout contains. Files that git
 * ignores are left out, other than `path`.
 */
export async function commitOf({ run }: Worktree, state: State, path = ''): Promise<string> {
  return (await run(COMMIT, { args: [state.id, state.head, path] })).trim();
}

const COMMIT = `
export GIT_INDEX_FILE="$dir/kelvo-tree"
rm -f "$GIT_INDEX_FILE"
git read-tree "$1:files" || exit
ignored=$(git ls-files -i -c --exclude-standard)
[ ! "$ignored" ] || {
  staged=$(git ls-tree -r --name-only "$1:index"; echo "$3")
  printf '%s\\n' "$ignored" | awk -v staged="$staged" '
    BEGIN { count = split(staged, all, "\\n"); while (count) isStaged[all[count--]] }
    !($0 in isStaged)' | git update-index --force-remove --stdin || exit
}
tree=$(git write-tree) || exit
[ "$2" ] && [ "$(git rev-parse "$2^{tree}")" = "$tree" ] && echo "$2" && exit
git -c user.name=Kelvo -c user.email=kelvo@localhost commit-tree "$tree" \${2:+-p "$2"} -m 'Unfinished work'
`;

/** Returns a path as a part of a branch's name. */
export const branchWord = (path: string) => path.replaceAll(/[^\p{L}\p{N}]+/gu, '-');

/**
 * Returns whether a commit would be lost without a branch of its own. `head` and the branch `except`
 * don't count.
 */
export async function hasOwnCommits(
  worktree: Checkout,
  commit: string,
  head = '',
  except = '',
): Promise<boolean> {
  return (await worktree.run(FIND_OWN, { args: [commit, head, except] })) !== '';
}

const FIND_OWN = 'git rev-list -n 1 "$1" --not $2 --exclude="$3" --branches --tags --remotes --';
