/** Files of the engineer's worktree that may have changed, but never reach a run's copy. */
import { settingVariables } from '../git/gitSetting.ts';
import type { Checkout } from './checkout.ts';
import { QUOTED } from './quotedPath.ts';

/**
 * Adds the rules of the worktree's `.gitignore` files to those that it has had before, as a single file at the top would
 * have them. Exceptions only count the first time. Git puts a path before each rule, in quotes if it contains special
 * characters, and such rules then apply everywhere.
 */
export const KEEP_RULES = `
rules=$dir/kelvo-ignored
exceptions=
[ -f "$rules" ] || {
  exceptions=yes
  theirs=$(git config --type=path core.excludesFile || echo "$HOME/.config/git/ignore")
  { cat "$theirs" 2> /dev/null; echo; } > "$rules"
}
git -c core.quotePath=false grep $untracked -a --no-color --no-line-number --no-column -e '' -- ':(glob)**/.gitignore' |
  exceptions=$exceptions awk '
    FILENAME == ARGV[1] { known[$0]; next }
    {
      folder = substr($0, 1, index($0, ".gitignore") - 1)
      rule = substr($0, index($0, ":") + 1)
      if (rule == "" || rule ~ /^#/) next
      if (folder != "" && folder !~ /^"/) {
        gsub(/[][*?\\\\]/, "\\\\\\\\&", folder)
        start = sub(/^!/, "", rule) ? "!/" : "/"
        start = start folder (rule ~ /\\/./ ? "" : "**/")
        sub(/^\\//, "", rule)
        rule = start rule
      }
      if (!(rule in known) && (ENVIRON["exceptions"] || rule !~ /^!/)) print rule
    }' "$rules" - >> "$rules"
`;

/** Return whether a path, as git quotes it, is that of such a file. */
export const isIgnoreFile = (path: string): boolean => /(?:^|[/"])\.gitignore"?$/.test(path);
const isAttributesFile = (path: string) => /(?:^|[/"])\.gitattributes"?$/.test(path);

/** An empty folder has no rules besides those. */
const CHECK_IGNORED = `
mkdir -p "$1" && cd "$1" || exit
GIT_DIR=$dir GIT_WORK_TREE=. git -c ${QUOTED} -c core.excludesFile="$rules" check-ignore --stdin
[ $? -le 1 ]
`;

/**
 * Returns which of these files git ignores or has ever ignored. A run can only change what it ignores
 * from now on.
 */
export async function findIgnored(
  { run, spareIndex }: Checkout,
  paths: readonly string[],
): Promise<string[]> {
  const script = paths.length > 0 ? KEEP_RULES + CHECK_IGNORED : KEEP_RULES;
  // Git has to look for those that the engineer hasn't added yet.
  const untracked = paths.some(isIgnoreFile) ? '--untracked' : '';
  const options = {
    args: [`${spareIndex}.empty`],
    env: { untracked },
    // Git would take a colon at the beginning for one of its own patterns.
    input: paths.map((path) => path.replace(/^("?):/, '$1./:')).join('\n'),
  };
  const found = (await run(script, options)).split('\n');
  return found.map((path) => path.replace(/^("?)\.\/:/, '$1:'));
}

/**
 * Prints which filter each file has. What the first run found also counts, because later commits may
 * change that.
 */
const FIND_FILTERS = `
first=$dir/kelvo-attributes
[ -f "$first" ] || {
  git ls-files -s -- ':(glob)**/.gitattributes' | GIT_INDEX_FILE=$first git update-index --index-info
  [ $# -eq 0 ] || printf '%s\\n' "$@" | GIT_INDEX_FILE=$first git update-index --add --remove --stdin
} || exit
paths=$(cat)
[ "$paths" ] || exit 0
printf '%s\\n' "$paths" | git -c ${QUOTED} check-attr --stdin filter &&
  printf '%s\\n' "$paths" | GIT_INDEX_FILE=$first git -c ${QUOTED} check-attr --cached --stdin filter
`;

/** Returns which of these files have one of the filters. Without it, one may contain a secret. */
export async function findFiltered(
  { run }: Checkout,
  paths: readonly string[],
  filters: readonly string[],
): Promise<string[]> {
  if (filters.length === 0) return [];
  const found = await run(FIND_FILTERS, {
    args: paths.filter(isAttributesFile),
    input: paths.join('\n'),
  });
  return Array.from(found.matchAll(/^(.+): filter: (.*)$/gm)).flatMap(([, path = '', name = '']) =>
    filters.includes(name) ? [path] : [],
  );
}

/** Returns the variables with which git leaves all files as they are. */
export const withoutFilters = (filters: readonly string[]): Record<string, string> =>
  settingVariables(
    filters.flatMap((name) => [
      ...['clean', 'smudge', 'process'].map((kind) => ({
        key: `filter.${name}.${kind}`,
        value: '',
      })),
      { key: `filter.${name}.required`, value: 'false' },
    ]),
  );
