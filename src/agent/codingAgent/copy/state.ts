/**
 * What a checkout contains, as one commit: its files, the last commit, and what is being merged. The
 * same content has the same name on both sides, so nothing has to be compared to see that they agree.
 */
import { type GitSetting, settingVariables } from '../git/gitSetting.ts';
import type { Checkout } from './checkout.ts';

export interface State {
  /** A commit whose files are all those that git doesn't ignore. */
  readonly id: string;
  readonly tree: string;
  /** What is checked out. Undefined before the first commit. */
  readonly head: string | undefined;
  /** The commits that are being merged or picked, by the names that git gives them. */
  readonly others: ReadonlyMap<string, string>;
  /** The files with conflicts, as git lists them. */
  readonly conflicts: string;
}

/** Puts names with special characters in quotes, so that each is a single line of plain letters. */
const QUOTED = 'core.quotePath=true';

/** What git calls the other side of a merge that isn't finished. */
const OTHERS = ['MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REVERT_HEAD'];

/** Nobody resolves that many conflicts by hand. */
const MAX_CONFLICT_BYTES = 1_000_000;

/** Always the same, and so is the name of a state with the same content. */
export const AUTHOR = {
  GIT_AUTHOR_NAME: 'Kelvo',
  GIT_AUTHOR_EMAIL: 'kelvo@localhost',
  GIT_AUTHOR_DATE: '1000000000 +0000',
  GIT_COMMITTER_NAME: 'Kelvo',
  GIT_COMMITTER_EMAIL: 'kelvo@localhost',
  GIT_COMMITTER_DATE: '1000000000 +0000',
};

/**
 * Files in git's index come first, because git can't take one back that a folder has replaced once it
 * knows the folder's files. Repositories that somebody created inside end with a slash, and are left
 * out.
 */
const LIST_CHANGED = `git -c ${QUOTED} ls-files -t -m -o --exclude-standard |
  awk '/\\/"?$/ { next } { path = substr($0, 3) } /^[?]/ { new[count++] = path; next } { print path }
    END { for (at = 0; at < count; at++) print new[at] }'`;

/**
 * Adds the rules of the worktree's `.gitignore` files to those that it has had before, as a single file at the top would
 * have them. Exceptions only count the first time. Git puts a path before each rule, in quotes if it contains special
 * characters, and such rules then apply everywhere.
 */
const KEEP_RULES = `
rules=$dir/kelvo-ignored
exceptions=
[ -f "$rules" ] || {
  exceptions=yes
  theirs=$(git config --type=path core.excludesFile || echo "$HOME/.config/git/ignore")
  { cat "$theirs" 2> /dev/null; echo; } > "$rules"
}
git -c core.quotePath=false grep -a --no-color --no-line-number --no-column -e '' -- ':(glob)**/.gitignore' |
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

const READ_STATE = `
index=$1
dir=$(git rev-parse --absolute-git-dir) || exit
# Otherwise, git would store all files again that are as old as its index.
git status -s -uno --ignore-submodules=dirty > /dev/null || exit
rm -f "$index" "$index.lock"
[ ! -f "$dir/index" ] || cp -p "$dir/index" "$index" || exit
changed=$(${LIST_CHANGED})
# Without its filter, a changed file may contain a secret. What the first run found also counts, because later commits
# may change which files have a filter.
filtered() {
  [ "$FILTERS" ] || return 0
  first=$dir/kelvo-attributes
  [ -f "$first" ] || git ls-tree -r --full-tree HEAD 2> /dev/null | grep '[/\t]\\.gitattributes$' |
    GIT_INDEX_FILE=$first git update-index --index-info
  {
    printf '%s\\n' "$changed" | git -c ${QUOTED} check-attr --stdin filter
    printf '%s\\n' "$changed" | GIT_INDEX_FILE=$first git -c ${QUOTED} check-attr --cached --stdin filter
  } | awk 'BEGIN { split(ENVIRON["FILTERS"], names, "\\n"); for (at in names) is[names[at]] = 1 }
    { at = match($0, /: filter: [^ ]*$/) } is[substr($0, at + 10)] { print substr($0, 1, at - 1) }'
}
# What git has ever ignored in the worktree stays there, because commits can also change what it ignores.
ignored() {
  [ "$KEEPS_IGNORED" ] || return 0
  ${KEEP_RULES}
  [ "$changed" ] || return 0
  # An empty folder has no other rules.
  mkdir -p "$index.empty" && cd "$index.empty" || exit
  printf '%s\\n' "$changed" |
    GIT_DIR=$dir GIT_WORK_TREE=. git -c ${QUOTED} -c core.excludesFile="$rules" check-ignore --stdin
}
{ filtered; (ignored); } > "$index.left"
[ ! -s "$index.left" ] || changed=$(printf '%s\\n' "$changed" | grep -vxF -f "$index.left")
rm -rf "$index.left" "$index.empty"
[ ! "$changed" ] || printf '%s\\n' "$changed" |
  GIT_INDEX_FILE=$index git update-index --add --remove --replace --stdin || exit
tree=$(GIT_INDEX_FILE=$index git write-tree) || exit
head=$(git rev-parse -q --verify 'HEAD^{commit}')
about=$(
  for name in ${OTHERS.join(' ')}; do
    if [ -f "$dir/$name" ]; then echo "$name $(git rev-parse -q --verify "$name^{commit}")"; fi
  done
  git -c ${QUOTED} ls-files -u | head -c ${MAX_CONFLICT_BYTES}
)
parents=
for each in $head $(printf '%s\\n' "$about" | sed -n 's/^[A-Z_]*_HEAD //p'); do
  parents="$parents -p $each"
done
id=$(printf '%s' "$about" | git -c i18n.commitEncoding=UTF-8 commit-tree "$tree" $parents) || exit
echo "$id"
git cat-file commit "$id"
`;

/**
 * Files that have changed and need one of the engineer's filters are only part of it in the copy, and
 * only if the filter works there.
 */
export async function readState(checkout: Checkout): Promise<State> {
  const { filters, isCopy } = checkout;
  if (!isCopy) return await read(checkout, filters);
  return await read(checkout, []).catch(async (error: unknown) => {
    if (filters.length === 0) throw error;
    return await read(checkout, filters, settingVariables(filters.flatMap(withoutFilter)));
  });
}

async function read(
  { run, spareIndex, isCopy }: Checkout,
  leftOut: readonly string[],
  settings: Readonly<Record<string, string>> = {},
): Promise<State> {
  const env = {
    ...AUTHOR,
    ...settings,
    FILTERS: leftOut.join('\n'),
    KEEPS_IGNORED: isCopy ? '' : 'yes',
  };
  return parseState(await run(READ_STATE, { args: [spareIndex], env }));
}

const withoutFilter = (name: string): GitSetting[] => [
  ...['clean', 'smudge', 'process'].map((kind) => ({ key: `filter.${name}.${kind}`, value: '' })),
  { key: `filter.${name}.required`, value: 'false' },
];

/**
 * Returns what comes from putting together two changed checkouts, or undefined if that takes a person.
 * `last` is what both had before. Nothing is written to any file.
 */
export async function mergeStates(
  { run }: Checkout,
  last: State,
  ours: State,
  theirs: State,
): Promise<State | undefined> {
  const isPlain = [last, ours, theirs].every(
    ({ others, conflicts }) => others.size === 0 && conflicts === '',
  );
  const heads = new Set([ours.head, theirs.head].filter((head) => head !== last.head));
  if (!isPlain || heads.size > 1) return undefined;
  const [head = last.head] = heads;
  const args = [last.tree, ours.tree, theirs.tree, head ?? ''];
  return await run(MERGE, { args, env: AUTHOR }).then(parseState, () => undefined);
}

/** Git can do this since version 2.38. */
const MERGE = `
base=$(git commit-tree "$1" -m base) || exit
ours=$(git commit-tree "$2" -p "$base" -m ours) || exit
theirs=$(git commit-tree "$3" -p "$base" -m theirs) || exit
tree=$(git merge-tree --write-tree "$ours" "$theirs" 2> /dev/null) || exit
id=$(git commit-tree "$tree" \${4:+-p "$4"} -m '') || exit
echo "$id"
git cat-file commit "$id"
`;

/**
 * Returns a file that somebody had changed in `theirs` and not committed, if the step from `last` to
 * `now` takes it back to the commit, or removes it.
 */
export async function findUndone(
  { run }: Checkout,
  theirs: State,
  last: State,
  now: State,
): Promise<string | undefined> {
  const args = [theirs.head ?? '', theirs.id, last.id, now.id];
  const lists = (await run(FIND_UNDONE, { args })).split('\0').map((list) => list.split('\n'));
  const [unfinished, changed = [], removed, uncommitted] = lists.map((list) => new Set(list));
  return [...changed].find(
    (path) => path && unfinished?.has(path) && (removed?.has(path) || !uncommitted?.has(path)),
  );
}

const FIND_UNDONE = `
commit=\${1:-$(git mktree < /dev/null)}
list() { git -c ${QUOTED} diff-tree -r --name-only "$@" && printf '\\0'; }
[ "$(git rev-parse "$commit^{tree}")" = "$(git rev-parse "$2^{tree}")" ] && exit
list "$commit" "$2" && list "$3" "$4" && list -M --diff-filter=D "$3" "$4" && list "$commit" "$4"
`;

/** Reads a state that is already known. */
export async function findState({ run }: Checkout, id: string): Promise<State> {
  return parseState(await run('git rev-parse "$1" && git cat-file commit "$1"', { args: [id] }));
}

/** Lets another checkout know of a state in which there are no files yet. */
export async function copyEmptyState(from: Checkout, to: Checkout, { id }: State): Promise<void> {
  const input = await from.run('git cat-file commit "$1"', { args: [id] });
  await to.run('git mktree < /dev/null && git hash-object -t commit -w --stdin', { input });
}

/** What a copy's state says was written by commands, so only what git itself would write counts. */
function parseState(text: string): State {
  const [, id, tree, lines = '', message = ''] =
    /^([0-9a-f]+)\ntree ([0-9a-f]+)\n((?:parent [0-9a-f]+\n)*)[^]*?\n\n([^]*)$/.exec(text) ?? [];
  if (id === undefined || tree === undefined) throw new Error('Git gave no state.');
  const parents: readonly string[] = lines.match(/[0-9a-f]{40,}/g) ?? [];
  const named = Array.from(message.matchAll(/^([A-Z_]+_HEAD) ([0-9a-f]+)$/gm), (match) => match);
  return {
    id,
    tree,
    head: parents[0],
    others: new Map(
      named.flatMap(([, name = '', commit = '']) =>
        parents.includes(commit) ? [[name, commit] as const] : [],
      ),
    ),
    conflicts: (message.match(/^(?:100644|100755|120000) [0-9a-f]{40,} [123]\t.+$/gm) ?? [])
      .map((line) => `${line}\n`)
      .join(''),
  };
}

/**
 * Brings a checkout from one state to another. Files come first: git refuses, before it writes anything,
 * if one of them is no longer as in `from`, which has to be the state that was read last. The index
 * comes next, and only what has changed in it, so everything else stays staged or not. The commit comes
 * last. A move that was cut off therefore looks like unfinished work, and the next one completes it.
 */
export async function moveTo(checkout: Checkout, from: State, to: State): Promise<void> {
  const { run, spareIndex, isCopy } = checkout;
  await run(MOVE_FILES, { args: [spareIndex, from.id, to.id, isCopy ? 'copy' : ''] });
  await run(FINISH_MOVE, {
    args: [
      spareIndex,
      to.head ?? '',
      from.head ?? '',
      ...OTHERS.map((name) => to.others.get(name) ?? ''),
    ],
    input: await indexEntries(run, from, to),
  });
}

/**
 * In a sparse checkout, new files are there wherever they are, and none disappears. In the copy, only
 * files that can't come out aren't as in `from`.
 */
const MOVE_FILES = `
[ "$4" ] || {
  dir=$(git rev-parse --absolute-git-dir) || exit
  ${KEEP_RULES}
}
export GIT_INDEX_FILE=$1
move() { git read-tree "$1" -u --no-sparse-checkout "$2" "$3"; }
if [ "$4" ]; then
  move -m "$2" "$3" 2> /dev/null || move --reset "$2" "$3"
else
  move -m "$2" "$3"
fi
`;

const FINISH_MOVE = `
dir=$(git rev-parse --absolute-git-dir)
git update-index --index-info || exit
# Files that aren't checked out must not look deleted.
[ ! -f "$dir/info/sparse-checkout" ] ||
  GIT_INDEX_FILE=$1 git -c ${QUOTED} ls-files -t | sed -n 's/^S //p' |
  git update-index --skip-worktree --stdin || exit
shift
[ ! "$1" ] || [ "$1" = "$2" ] || git update-ref -m 'kelvo: work handed over' HEAD "$1" "$2" || exit
shift 2
for name in ${OTHERS.join(' ')}; do
  if [ "$1" ]; then
    git update-ref "$name" "$1" || exit
    [ -f "$dir/MERGE_MSG" ] || git log -1 --format=%B "$1" > "$dir/MERGE_MSG"
  elif [ -f "$dir/$name" ]; then
    rm -f "$dir/$name" "$dir/MERGE_MSG" "$dir/MERGE_MODE"
  fi
  shift
done
`;

/** Prints the names of files that differ, and then everything that the second state contains. */
const COMPARE = `
compare() { git -c ${QUOTED} diff-tree -r --no-renames --name-only "$1" "$2"; }
compare "$1" "$2"
[ "$3" = "$4" ] || [ ! "$3" ] || compare "$3" "$4"
printf '\\0'
git -c ${QUOTED} ls-tree -r --full-tree "$2"
`;

/** Returns whether all files are still as `moveTo` has left them. */
export async function isAsMoved({ run, spareIndex }: Checkout): Promise<boolean> {
  const changed = `GIT_INDEX_FILE=$1 ${LIST_CHANGED} | head -n 1`;
  return (await run(changed, { args: [spareIndex] })) === '';
}

/**
 * Returns the lines for git's index that make it as in `to` wherever something has changed. New files
 * are added even if git would ignore them, so nothing can be hidden from a status.
 */
async function indexEntries(run: Checkout['run'], from: State, to: State): Promise<string> {
  const found = await run(COMPARE, {
    args: [from.id, to.id, from.head ?? '', to.head ?? ''],
  });
  const [changed = '', all = ''] = found.split('\0');
  const conflicts = (from.conflicts + to.conflicts).match(/(?<=\t).+/g) ?? [];
  const paths = new Set([...changed.split('\n').filter(Boolean), ...conflicts]);
  if (paths.size === 0) return '';
  const lines: string[] = [];
  for (const line of all.split('\n')) {
    if (paths.delete(line.slice(line.indexOf('\t') + 1))) lines.push(line);
  }
  const none = '0'.repeat(to.id.length);
  for (const path of paths) lines.push(`0 ${none}\t${path}`);
  // An entry without a conflict has to go first.
  const unresolved = new Set(to.conflicts.match(/(?<=\t).+/g));
  for (const path of unresolved) lines.push(`0 ${none}\t${path}`);
  return `${[...lines, to.conflicts.trim()].filter(Boolean).join('\n')}\n`;
}
