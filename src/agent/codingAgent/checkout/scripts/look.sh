# look.sh: prints all branches, tags and stashes, with a star at what is checked out, and then the files that differ
# from Kelvo's own index. With ONLY_FILES, it leaves out the former.
# Its arguments are further options for `git status`.
index=$dir/kelvo-index
# A git that was killed may have left these, and no other is at work there now.
for lock in "$dir"/kelvo-*.lock; do [ ! -e "$lock" ] || rm -f "$lock"; done
[ ! "$IS_COPY" ] ||
  for lock in "$dir"/*.lock "$dir"/refs/heads/*.lock "$dir"/refs/heads/*/*.lock "$dir"/refs/heads/*/*/*.lock; do
    [ ! -e "$lock" ] || rm -f "$lock"
  done
[ -f "$index" ] || {
  [ ! -f "$dir/index" ] || cp -p "$dir/index" "$index" || exit
  GIT_INDEX_FILE=$index git read-tree --reset HEAD 2> /dev/null || rm -f "$index"
}
list_files() {
  echo
  GIT_INDEX_FILE=$index exec git status --porcelain --untracked-files=all --no-renames --ignore-submodules=dirty "$@"
}
[ ! "$ONLY_FILES" ] || list_files "$@"

# A command can write anything into what says where a branch is checked out.
folder='%(worktreepath)'
[ ! "$IS_COPY" ] || folder=
refs=$(git for-each-ref --format="%(HEAD)%(objectname) %(refname) $folder" refs/heads refs/tags refs/remotes refs/stash) || exit
newline='
'
case $newline$refs in
  *"$newline*"*) ;;
  *)
    # There is no branch, or it has no commit yet. Then it has a name and no file.
    branch=$(git symbolic-ref -q HEAD)
    commit=$(git rev-parse -q --verify HEAD)
    [ "$commit" ] || { [ "$branch" ] && [ ! -e "$dir/$branch" ]; } || { echo 'The last commit is missing.' >&2; exit 1; }
    echo "*$commit $branch"
    ;;
esac
printf '%s\n' "$refs"
case $refs in *' refs/stash '*) git log -g --format=' %H stash/%H ' refs/stash -- || exit ;; esac
list_files "$@"
