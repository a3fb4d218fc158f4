import type { RunSandbox } from '../sandbox/runSandbox.ts';

/** One changed file. */
export interface FileDiff {
  /** The path, as git names it. */
  readonly file: string;
  /** The numbers of lines. Both are 0 for a file that isn't text. */
  readonly added: number;
  readonly deleted: number;
  /** Begins with the first hunk's header. Empty for a change without lines. */
  readonly lines: readonly string[];
  /** How many lines were cut off at the end. */
  readonly moreLines: number;
}

/** Finds out which files have changed in the worktree. */
export interface Changes {
  /**
   * Returns the first files that have changed since the last call, and the number of the others. The first
   * time, everything that isn't committed yet counts as changed.
   */
  report(): Promise<{ readonly files: readonly FileDiff[]; readonly moreFiles: number }>;
  /** Marks everything that has changed as known. */
  absorb(): Promise<void>;
}

/** An installation or a merge can change thousands. */
const MAX_FILES = 20;

/**
 * Creates a repository of its own for what the worktree contains, so that the engineer's doesn't grow and
 * their index stays as it is. It has no attributes and settings, which could hide a change.
 */
const START = `
place=$TMPDIR/kelvo-changes
rm -rf "$place" && mkdir -p "$place/objects/info" "$place/refs" || exit
echo 'ref: refs/heads/none' > "$place/HEAD"
[ "$(git rev-parse --show-object-format)" = sha1 ] ||
  printf '[core]\\nrepositoryformatversion = 1\\n[extensions]\\nobjectformat = sha256\\n' > "$place/config"
git rev-parse --path-format=absolute --git-path objects > "$place/objects/info/alternates"
cp -p "$(git rev-parse --git-path index)" "$place/index" 2> /dev/null
git ls-files -o -i --exclude-standard --directory -z |
  perl -0lne '@found = lstat; print "@found[0, 1, 9]" if -f _' >> "$TMPDIR/kelvo-ignored"
git rev-parse -q --verify 'HEAD^{tree}' || GIT_OBJECT_DIRECTORY=$place/objects git mktree < /dev/null
`;

/**
 * Prints which of the files in its input git has ignored in this session, under another name: their device, inode and
 * time of change are known, or their new names from an earlier step.
 */
export const FIND_UNIGNORED = `perl -0lne '
  if ($ARGV ne "-") { $known{$_} = 1; next }
  @found = lstat;
  print if $known{"@found[0, 1, 9]"} || $known{$_}' "$TMPDIR/kelvo-ignored" -`;

/** Git would wait forever for somebody to write into a pipe in place of its own files. */
const REMOVE_PIPES = `find . -path '*/.git*' -type p -exec rm -f {} +`;

/** Prints the name of all that the worktree contains now, but for what git ignores. Its argument is the last such name. */
const STORE = `
export GIT_INDEX_FILE="$TMPDIR/kelvo-changes/index" GIT_OBJECT_DIRECTORY="$TMPDIR/kelvo-changes/objects"
# Left behind if this has taken too long before.
rm -f "$GIT_INDEX_FILE.lock"
git -c core.looseCompression=0 add -A --ignore-errors 2> "$TMPDIR/kelvo-changes/errors"
git diff-index --cached --no-renames --diff-filter=A --name-only -z "$1" | ${FIND_UNIGNORED} |
  tee -a "$TMPDIR/kelvo-ignored" | git update-index --force-remove -z --stdin
git write-tree --missing-ok || { cat "$TMPDIR/kelvo-changes/errors" >&2; exit 1; }
`;

/**
 * Prints the number of changed files and the names of the first, then three numbers and the first lines for each of
 * these. A bundle can be a single line of several megabytes.
 */
const diff = (maxLines: number) => String.raw`
export GIT_DIR="$TMPDIR/kelvo-changes" GIT_INDEX_FILE=none GIT_CONFIG_GLOBAL=/dev/null GIT_ATTR_NOSYSTEM=1 GIT_NO_REPLACE_OBJECTS=1
cd "$GIT_DIR" || exit
diff='git -c core.attributesFile=/dev/null --literal-pathspecs diff-tree -r --no-renames --no-color'
$diff --name-only -z "$1" "$2" > all || exit
perl -0ne 'print if $. <= ${MAX_FILES}' all > first
printf '%d\0' "$(tr -cd '\0' < all | wc -c)"
cat first
xargs -0 $diff -p -U2 "$1" "$2" -- < first | perl -ne '
  sub finish { printf "%d %d %d%s\0", @signs{"+", "-"}, $count - @lines, join "", @lines if $head }
  if (/^diff --git /) {
    $isInHunks = 0;
    # A file that turns into a link has two patches.
    next if $_ eq $head;
    finish();
    ($head, $count, @lines, %signs) = ($_, 0);
    next;
  }
  next unless $isInHunks ||= /^\@\@/;
  $signs{substr $_, 0, 1}++;
  next if ++$count > ${maxLines};
  chomp;
  tr/\0//d;
  push @lines, "\n" . (length > 1000 ? substr($_, 0, 1000) . "…" : $_);
  END { finish() }'
`;

/** Has to be called before any command. `maxLines` says how many lines of each file are kept. */
export async function createChanges(
  { run }: Pick<RunSandbox, 'run'>,
  maxLines: number,
): Promise<Changes> {
  let known = (await run(START)).trim();
  return {
    async report() {
      const before = known;
      known = (await run(`${REMOVE_PIPES}\n${STORE}`, { args: [before] })).trim();
      if (known === before) return { files: [], moreFiles: 0 };
      const output = await run(diff(maxLines), { args: [before, known] });
      const [count, ...patches] = output.split('\0');
      const names = patches.splice(0, Math.min(Number(count), MAX_FILES));
      const files = names.map((file, index) => {
        const [counts = '', ...lines] = patches[index]?.split('\n') ?? [];
        const [added = 0, deleted = 0, moreLines = 0] = counts.split(' ').map(Number);
        return { file, added, deleted, lines, moreLines };
      });
      return { files, moreFiles: Number(count) - files.length };
    },
    async absorb() {
      known = (await run(STORE, { args: [known] })).trim();
    },
  };
}
