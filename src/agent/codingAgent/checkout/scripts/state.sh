# state.sh: stores what is checked out as one commit, and prints its name, the branch, the last commit, and the names of
# all folders in it but `files`. Its arguments are the branch, the last commit, and a list of the files that are gone.
# Its input lists those that have changed.
branch=$1 commit=$2 gone=$3
index=$dir/kelvo-index
staged=$dir/kelvo-staged
export GIT_INDEX_FILE="$index"
# Git doesn't look for these, so there may be a link in place of their folder.
[ ! "$gone" ] || printf %s "$gone" | git update-index --force-remove --stdin || exit
changed=$(cat)
[ ! "$changed" ] || printf '%s\n' "$changed" | git update-index --add --remove --replace --stdin || exit
files=$(git write-tree) || exit
# What the engineer has changed is theirs.
[ "$IS_COPY" ] || [ ! "$changed" ] || [ ! -s "$dir/kelvo-by-run" ] || {
  printf '%s\n' "$changed" | grep -vxF -f - "$dir/kelvo-by-run" > "$dir/kelvo-next"
  mv -f "$dir/kelvo-next" "$dir/kelvo-by-run" || exit
}

# Prints a tree with the entries of its input.
make_tree() {
  rm -f "$dir/kelvo-tree"
  GIT_INDEX_FILE=$dir/kelvo-tree git update-index --index-info && GIT_INDEX_FILE=$dir/kelvo-tree git write-tree
}

export GIT_INDEX_FILE="$staged"
if [ -f "$dir/index" ]; then cp -p "$dir/index" "$staged"; else rm -f "$staged"; fi || exit
conflicts=
staged=$(git write-tree 2> /dev/null) || {
  conflicts=$(git ls-files -u) || exit
  printf '%s\n' "$conflicts" | cut -f 2 | git update-index --force-remove --stdin && staged=$(git write-tree) || exit
  conflicts=$(printf '%s\n' "$conflicts" | sed 's/ \([123]\)	\("\{0,1\}\)/	\2\1\//' | make_tree) || exit
}

# Somebody may have added a file that git ignores.
[ "$files" = "$staged" ] || {
  added=$(git diff-tree -r --name-only --diff-filter=A "$files" "$staged") || exit
  export GIT_INDEX_FILE="$index"
  [ ! "$added" ] || ! printf '%s\n' "$added" | git update-index --add --remove --replace --stdin 2> /dev/null ||
    files=$(git write-tree) || exit
}

doing= others=
for name in MERGE_HEAD CHERRY_PICK_HEAD REVERT_HEAD rebase-merge sequencer; do
  [ ! -e "$dir/$name" ] || doing=yes
done
[ ! "$doing" ] || {
  doing=$(for name in $DOING; do
    [ ! -f "$dir/$name" ] || printf '100644 %s\t%s\n' "$(git hash-object -w --no-filters "$dir/$name")" "$name"
  done | make_tree) || exit
  others=$(for name in $DOING; do [ ! -f "$dir/$name" ] || cat "$dir/$name"; done | grep -oE '[0-9a-f]{40,64}' | sort -u |
    git cat-file --batch-check='%(objecttype) %(objectname)' | sed -n 's/^commit /-p /p')
}

tree=$({
  printf '040000 tree %s\tfiles\n040000 tree %s\tindex\n' "$files" "$staged"
  [ ! "$conflicts" ] || printf '040000 tree %s\tconflicts\n' "$conflicts"
  [ ! "$doing" ] || printf '040000 tree %s\tdoing\n' "$doing"
} | git mktree) || exit
about="branch $branch
head $commit"
printf '%s\n' "$about" | git commit-tree "$tree" ${commit:+-p "$commit"} $others && printf '%s\n' "$about" "rest $staged $conflicts $doing"
