/**
 * Writes files again as the repository stores them, if the engineer's own git has decrypted them in the worktree,
 * for example in a merge. What the engineer has changed themselves stays. Its arguments are the names of the
 * filters. It runs none, and git doesn't look at the files afterwards: it would encrypt them once more.
 */
export const HIDE_DECRYPTED = String.raw`
for name; do
  for setting in clean smudge process; do
    GIT_CONFIG_PARAMETERS="$GIT_CONFIG_PARAMETERS 'filter.$name.$setting'=''"
  done
  GIT_CONFIG_PARAMETERS="$GIT_CONFIG_PARAMETERS 'filter.$name.required'='false'"
  set -- "$@" ":(attr:filter=$name)"
  shift
done
export GIT_CONFIG_PARAMETERS
tmp=$(mktemp -d) && trap 'rm -rf "$tmp"' EXIT || exit
in_index() { (GIT_INDEX_FILE=$tmp/$1; export GIT_INDEX_FILE; shift; git "$@"); }

# An index of these files alone, which knows nothing about them, makes git compare their content.
git ls-files -s -z -- "$@" | in_index own update-index -z --index-info
in_index own update-index -q --refresh
in_index own diff-files -0 --diff-filter=M --name-only -z > "$tmp/other"
# Others are as they are stored, but a command has just merged them. Git would still look at the new ones, and at
# those that are as new as its index.
in_index own diff-files --name-only -z > "$tmp/changed"
index=$(git rev-parse --git-path index)
git ls-files -v -z -- "$@" | perl -0ne '
  BEGIN { $time = (stat shift)[9]; open my $changed, "<", shift; $changed{$_} = 1 while <$changed> }
  my ($flag, $name) = /^(.) ([^\0]+)/;
  print "$name\0" if !$changed{"$name\0"} && ($flag eq "H" || $flag eq "S" && (stat $name)[9] >= $time)
' "$index" "$tmp/changed" > "$tmp/stored"
[ -s "$tmp/other" ] || [ -s "$tmp/stored" ] || exit 0
# If the real index is newer than all files, git trusts the times that it has noted there.
renew() { perl -e 'utime time + 10, time + 10, @ARGV' "$tmp/noted"; }
cp "$index" "$tmp/noted" && renew
in_index noted update-index --no-skip-worktree -z --stdin < "$tmp/other" && renew
in_index noted diff-files --name-only -z | in_index own update-index --force-remove -z --stdin
in_index own diff-files -0 --diff-filter=M --name-only -z > "$tmp/decrypted"
cat "$tmp/decrypted" >> "$tmp/stored"
[ -s "$tmp/stored" ] || exit 0

git update-index --no-skip-worktree -z --stdin < "$tmp/stored" &&
  git checkout-index -f -z --stdin < "$tmp/decrypted" &&
  perl -0ne 'chomp; utime time - 10, time - 10, $_' < "$tmp/stored" &&
  { git update-index -q --refresh || true; } &&
  git update-index --skip-worktree -z --stdin < "$tmp/stored"
`;
