/**
 * Repositories that a run has created inside its copy. Git adds none of their files to the one around
 * them.
 */
import { shellWord } from '../../../shared/shellWord.ts';
import type { Checkout } from './checkout.ts';
import { AUTHOR } from './state.ts';

interface NestedRepository {
  readonly path: string;
  /** A commit of the copy with everything that is in there. */
  readonly commit: string;
}

/**
 * Leaves out those in which nothing has changed since they were cloned. `linked` are folders that may
 * contain others: git knows their last commits, because somebody has added them.
 */
export async function readNestedRepositories(
  { run }: Checkout,
  linked: readonly string[],
): Promise<NestedRepository[]> {
  const entries = (await run(READ_NESTED, { args: linked, env: AUTHOR })).split('\0');
  return entries.flatMap((entry) => {
    const [, commit, path] = /^([0-9a-f]{40,}) ([^]+)$/.exec(entry) ?? [];
    return commit && path ? [{ path, commit }] : [];
  });
}

/**
 * Prints a commit and the folder for each of its arguments that ends with a slash, as nested repositories
 * do. The history of a shallow clone can't be fetched.
 */
const READ_EACH = `
find_work() {
  git() { command git -c core.fsmonitor=false -c core.hooksPath=/dev/null "$@"; }
  unset GIT_DIR GIT_WORK_TREE
  cd "$1" && dir=$(git rev-parse --absolute-git-dir) || return
  export GIT_INDEX_FILE="$dir/kelvo-index"
  git add -A && tree=$(git write-tree) || return
  head=$(git rev-parse -q --verify HEAD)
  if [ ! "$head" ]; then
    [ "$(git ls-files | head -n 1)" ] || return
  elif [ "$(git rev-parse 'HEAD^{tree}')" = "$tree" ]; then
    [ "$(git rev-list -n 1 HEAD --not --remotes)" ] || return
  fi
  [ "$(git rev-parse --is-shallow-repository)" = false ] || head=
  commit=$(git commit-tree "$tree" \${head:+-p "$head"} -m 'All files') || return
  git update-ref refs/kelvo/all "$commit" && echo "$commit"
}
for path; do
  [ "$path" != "\${path%/}" ] && commit=$(find_work "$path") && [ "$commit" ] || continue
  git fetch -q --no-tags --no-write-fetch-head "./$path" refs/kelvo/all &&
    printf '%s %s\\0' "$commit" "\${path%/}"
done
`;

const READ_NESTED = `
{
  git ls-files -o --exclude-standard -z
  for path; do [ ! -e "$path/.git" ] || printf '%s/\\0' "$path"; done
} | xargs -0 sh -c ${shellWord(READ_EACH)} sh
true
`;
