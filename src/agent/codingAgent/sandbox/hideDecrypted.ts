import { FILE_TIMES } from './fileTimes.ts';

/**
 * Writes files again as the repository stores them, if the engineer's own git has decrypted them in the worktree,
 * for example in a merge. What the engineer has changed themselves stays. Its arguments are the commands'
 * `.gitconfig`, because they can have changed the file, and the names of the filters. It runs none, and git doesn't
 * look at the files afterwards: it would encrypt them once more.
 */
export const HIDE_DECRYPTED = String.raw`${FILE_TIMES}
tmp=$(mktemp -d) && trap 'rm -rf "$tmp"' EXIT && printf %s "$1" > "$tmp/config" || exit
export GIT_CONFIG_GLOBAL="$tmp/config" XDG_CONFIG_HOME="$ENGINEERS_HOME/.config"
shift
for name; do
  for setting in clean smudge process; do
    GIT_CONFIG_PARAMETERS="$GIT_CONFIG_PARAMETERS 'filter.$name.$setting'=''"
  done
  GIT_CONFIG_PARAMETERS="$GIT_CONFIG_PARAMETERS 'filter.$name.required'='false'"
  set -- "$@" ":(attr:filter=$name)"
  shift
done
export GIT_CONFIG_PARAMETERS
index=$(git rev-parse --git-path index)
[ -e "$index" ] || exit 0
export GIT_INDEX_FILE="$tmp/index"
own_index() { GIT_INDEX_FILE=$tmp/own git "$@"; }
own=$(git rev-parse --absolute-git-dir) && mkdir "$tmp/empty" || exit
# A command can have lifted the rule in the worktree, but the engineer's git takes it from its index.
with_filter() {
  git ls-files -s -z -- "$@" && cd "$tmp/empty" && git --git-dir="$own" --work-tree=. ls-files -s -z -- "$@"
}

# Lists the files that are decrypted, and those that are as stored but at which git would still look, for example
# because a command has just merged them. An index of these files alone, which knows nothing about them, makes git
# compare their content. Only a file with the exact time that the real index notes is as git has decrypted it: all
# else is the engineer's work.
find_files() {
  rm -f "$tmp/own"
  (with_filter "$@") > "$tmp/filtered" && own_index update-index -z --index-info < "$tmp/filtered" || return
  own_index update-index -q --refresh
  own_index diff-files -0 --name-status -z > "$tmp/changed"
  file_times | perl -0e '
    my $written = (stat shift)[9];
    my ($filtered, $changed) = map { open my $file, "<", $_; chomp(my @lines = <$file>); \@lines } @ARGV;
    my %has_filter = map { s/^.*?\t//sr => 1 } @$filtered;
    my %change = reverse @$changed;
    while (<STDIN>) {
      my ($tag, $time, $is_noted, $name) = /^(.) (\S+) (.) (.*)\0/s;
      next if !$has_filter{$name};
      my $change = $change{$name} || "";
      print "decrypted $time $name\0" if $change eq "M" && $is_noted;
      print "stored $time $name\0" if !$change && ($tag eq "H" || $tag eq "S" && (!$is_noted || $time >= $written));
    }' "$index" "$tmp/filtered" "$tmp/changed" > "$tmp/found"
}

# Fails if somebody else has used git in the meantime. The time tells git what to read again.
replace_index() {
  (set -C && cat "$tmp/index" > "$index.lock") 2> /dev/null || return
  touch -r "$tmp/index" "$index.lock"
  cmp -s "$index" "$tmp/before" && cp "$tmp/index" "$tmp/before" && mv "$index.lock" "$index" && return
  rm "$index.lock"
  return 1
}

# Otherwise, git would take a file of another length for changed, without comparing its content.
forget_times() {
  xargs -0 git --literal-pathspecs ls-files -s -z -- | git update-index -z --index-info
}

# At each moment, whatever the engineer's git adds is right, and what they save stays.
hide() {
  cp -p "$index" "$tmp/index" && cp "$tmp/index" "$tmp/before" && find_files "$@" || return
  [ -s "$tmp/found" ] || return 0
  perl -0pe 's/^\S+ \S+ //' "$tmp/found" > "$tmp/names"
  perl -0ne 'print if s/^decrypted \S+ //' "$tmp/found" > "$tmp/decrypted"
  git update-index --skip-worktree -z --stdin < "$tmp/names" && replace_index &&
    forget_times < "$tmp/names" &&
    git checkout-index --temp -z --stdin < "$tmp/decrypted" > "$tmp/new" || return
  perl -MTime::HiRes=lstat -0e '
    my ($found, $new) = map { open my $file, "<", $_; chomp(my @lines = <$file>); \@lines } @ARGV;
    my %new = map { reverse split /\t/, $_, 2 } @$new;
    for (@$found) {
      my ($time, $name) = /^\S+ (\S+) (.*)/s;
      my @now = lstat $name;
      next if "$now[9]" ne $time;
      my $file = $new{$name} || $name;
      utime time - 10, time - 10, $file;
      chmod $now[2] & 0777, $file and rename $file, $name if $new{$name};
    }
    unlink values %new' "$tmp/found" "$tmp/new"
  git update-index -q --refresh
  git update-index --skip-worktree -z --stdin < "$tmp/names" && replace_index
}

for attempt in 1 2 3 4 5; do
  hide "$@" && exit
  sleep 0.2
done
echo 'Somebody else is using git in this worktree. Try again in a moment.' >&2
exit 1
`;
