# move.sh: brings a checkout from one state to another. Its arguments are both, each with its last commit and its
# branch, and whether only files differ. They come first: git refuses, before it writes anything, if one of them is no
# longer as in the first state. A move that was cut off looks like unfinished work, which the next one completes.
from=$1 to=$4 head=$5 branch=$6 only_files=$7
index=$dir/kelvo-index next=$dir/kelvo-next
[ ! -e "$next.lock" ] || rm -f "$next.lock"
[ "$only_files" ] || {
  parts=$(git ls-tree --name-only "$to") || exit
  now=$(git rev-parse -q --verify HEAD)
  old=$(git symbolic-ref -q HEAD)
  [ "$IS_COPY" ] || [ "$now $old" = "$2 $3" ] || { echo 'there is another commit' >&2; exit 1; }
}

export GIT_INDEX_FILE="$index"
list() { git diff-tree -r -z --name-only --no-renames --diff-filter="$1" "$from:files" "$to:files"; }
if [ ! "$from" ]; then
  # The copy becomes the same, whatever is there, except for files that git ignores.
  fill() { git read-tree --reset -u "$to:files" && git clean -ffdq; }
  # A command can have removed permissions, or damaged the index.
  fill 2> /dev/null || { rm -f "$index"; chmod -R u+rwX .; fill; } || exit
elif [ "$from" = "$to" ]; then
  # The copy has a new repository. Whatever differs from the state is the run's work.
  git read-tree "$to:files" || exit
elif ! why=$(git read-tree -m -u --no-sparse-checkout "$from:files" "$to:files" 2>&1); then
  [ ! "$IS_COPY" ] || git read-tree --reset -u --no-sparse-checkout "$to:files" || exit
  [ "$IS_COPY" ] || {
    printf '%s\n' "$why" >&2
    # With a full disk, what git has written would look like somebody's changes, so it goes back.
    case ${why#*: } in
      'unable to create '* | 'unable to write '* | 'cannot create '*) ;;
      *) exit 1 ;;
    esac
    # Without any name, git would remove everything.
    { printf 'kelvo-none\0' && list A; } | GIT_LITERAL_PATHSPECS=1 xargs -0 git clean -fqx --
    list a | git checkout-index -q -f -z --stdin
    exit 1
  }
fi
[ ! "$only_files" ] || exit 0

# From there, git takes the times of all files that stay the same.
known=$dir/index
[ ! "$IS_COPY" ] && [ -f "$known" ] || known=$index
cp -p "$known" "$next" || exit
export GIT_INDEX_FILE="$next"
git read-tree --reset "$to:index" || exit
conflicts=
case $parts in
  *conflicts*) conflicts=$(git ls-tree -r --full-tree "$to" conflicts/ | sed 's/^\([0-9]*\) blob \([0-9a-f]*\)	\("\{0,1\}\)conflicts\/\([123]\)\//\1 \2 \4	\3/') ;;
esac
[ ! "$conflicts" ] || {
  # An entry without a conflict has to go first.
  printf '%s\n' "$conflicts" | cut -f 2 | sort -u | git update-index --force-remove --stdin &&
    printf '%s\n' "$conflicts" | git update-index --index-info || exit
}
mv -f "$next" "$dir/index" || exit
unset GIT_INDEX_FILE

moving="checkout: moving from ${old#refs/heads/} to"
if [ "$branch" = "$old" ]; then
  [ "$head" = "$now" ] || git update-ref -m 'kelvo: work handed over' HEAD "$head" "$now" || exit
elif [ "$branch" ]; then
  git check-ref-format "$branch" || exit
  [ ! "$head" ] || git update-ref -m 'kelvo: work handed over' "$branch" "$head" || exit
  git symbolic-ref -m "$moving ${branch#refs/heads/}" HEAD "$branch" || exit
else
  git update-ref --no-deref -m "$moving $head" HEAD "$head" || exit
fi

doing=
case $parts in
  *doing*) doing=$(git ls-tree -r --name-only "$to" doing/ | sed 's/^doing\///') ;;
esac
was=
for name in MERGE_HEAD CHERRY_PICK_HEAD REVERT_HEAD rebase-merge sequencer; do
  [ ! -e "$dir/$name" ] || was=yes
done
[ "$doing$was" ] || exit 0
rm -rf "$dir/rebase-merge" "$dir/sequencer"
for name in $DOING; do
  rm -f "$dir/$name"
  printf '%s\n' "$doing" | grep -qxF "$name" || continue
  case $name in */*) mkdir -p "$dir/${name%/*}" ;; esac
  git cat-file blob "$to:doing/$name" > "$dir/$name" || exit
done
