# merge.sh: puts together what both sides have changed since the last state, and prints the new one. Its
# arguments are the last state, the run's and the engineer's. Where both have changed the same place, the
# engineer's version is kept, and what that is about is printed too.
last=$1 ours=$2 theirs=$3
conflicts=$dir/kelvo-conflicts
: > "$conflicts" || exit
newline='
'

make_tree() {
  rm -f "$dir/kelvo-tree"
  GIT_INDEX_FILE=$dir/kelvo-tree git update-index --index-info && GIT_INDEX_FILE=$dir/kelvo-tree git write-tree
}

# Its arguments are trees: the common one, ours and theirs. Git itself only merges commits.
merge() {
  set -- $(git rev-parse --verify "$1" && git rev-parse --verify "$2" && git rev-parse --verify "$3")
  [ "$1" != "$2" ] || { echo "$3"; return; }
  [ "$1" != "$3" ] && [ "$2" != "$3" ] || { echo "$2"; return; }
  base=$(git commit-tree "$1" -m base) && a=$(git commit-tree "$2" -p "$base" -m ours) &&
    b=$(git commit-tree "$3" -p "$base" -m theirs) || return
  merged=$(git merge-tree --write-tree --name-only --no-messages "$a" "$b" 2> /dev/null)
  code=$?
  [ "$code" -gt 0 ] || { echo "$merged"; return; }
  # Before version 2.38, git can't do this at all.
  [ "$code" -eq 1 ] || { echo "all files" >> "$conflicts"; echo "$3"; return; }
  printf '%s\n' "${merged#*"$newline"}" >> "$conflicts"
  tree=${merged%%"$newline"*}
  {
    git ls-tree -r --full-tree "$tree"
    git diff-tree -r --no-renames --no-abbrev "$tree" "$3" | awk -F '\t' '
      NR == FNR { isConflict[$0]; next }
      $2 in isConflict { split($1, part, " "); print (part[2] ~ /^0+$/ ? 0 : part[2]) " " part[4] "\t" $2 }
    ' "$conflicts" -
  } | make_tree
}

# Puts the run's new commits on top of the engineer's.
replay() {
  git merge-base --is-ancestor "$last_head" "$our_head" || return
  commits=$(git rev-list --reverse --parents "$last_head..$our_head") || return
  head=$their_head
  while read -r commit parent more; do
    [ ! "$more" ] && tree=$(merge "$parent^{tree}" "$commit^{tree}" "$head^{tree}") && [ ! -s "$conflicts" ] || return
    {
      read -r name && read -r email && read -r date
      read -r committer && read -r address && read -r committed
    } <<END
$(git log -1 --date=raw --format='%an%n%ae%n%ad%n%cn%n%ce%n%cd' "$commit")
END
    head=$(git log -1 --format=%B "$commit" |
      GIT_AUTHOR_NAME=$name GIT_AUTHOR_EMAIL=$email GIT_AUTHOR_DATE=$date GIT_COMMITTER_NAME=$committer \
        GIT_COMMITTER_EMAIL=$address GIT_COMMITTER_DATE=$committed git commit-tree "$tree" -p "$head") || return
  done <<END
$commits
END
}

# Either side may be in the middle of a merge, for example.
merge_optional() {
  was=$(git rev-parse -q --verify "$last:$1") our=$(git rev-parse -q --verify "$ours:$1")
  their=$(git rev-parse -q --verify "$theirs:$1")
  side=$theirs
  [ "$their" != "$was" ] || { side=$ours their=$our; }
  [ ! "$their" ] || printf '040000 tree %s\t%s\n' "$their" "$1"
}

# Returns what one side has changed, or the engineer's version.
choose() { if [ "$3" = "$1" ]; then printf %s "$2"; else printf %s "$3"; fi; }
about() { git cat-file commit "$1" | sed -n "s/^$2 //p"; }
last_head=$(about "$last" head) our_head=$(about "$ours" head) their_head=$(about "$theirs" head)
last_branch=$(about "$last" branch) our_branch=$(about "$ours" branch) their_branch=$(about "$theirs" branch)
branch=$(choose "$last_branch" "$our_branch" "$their_branch")
head=$(choose "$last_head" "$our_head" "$their_head")
if [ "$our_branch" = "$last_branch" ] || [ "$our_branch" = "$their_branch" ]; then
  [ "$head" = "$our_head" ] || [ "$our_head" = "$last_head" ] || replay
else
  # The branch that the run has checked out may be the engineer's, and what they did belongs to another one.
  [ "$their_branch" = "$last_branch" ] && { [ "$their_head" = "$last_head" ] || [ "$our_head" = "$last_head" ]; }
fi || {
  head=$their_head branch=$their_branch
  echo 'the last commit' >> "$conflicts"
}
about="branch $branch
head $head"
files=$(merge "$last:files" "$ours:files" "$theirs:files") || exit
index=$(merge "$last:index" "$ours:index" "$theirs:index") || exit
merge_optional doing > "$dir/kelvo-rest"
others=$([ ! -s "$dir/kelvo-rest" ] || git log -1 --format=%P "$side" | cut -s -d ' ' -f 2- | sed 's/[0-9a-f]*/-p &/g')
tree=$({
  printf '040000 tree %s\tfiles\n040000 tree %s\tindex\n' "$files" "$index"
  merge_optional conflicts
  cat "$dir/kelvo-rest"
} | git mktree) || exit
printf '%s\n' "$about" | git commit-tree "$tree" ${head:+-p "$head"} $others && printf '%s\n' "$about" || exit
sort -u "$conflicts"
