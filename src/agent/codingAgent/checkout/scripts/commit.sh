# commit.sh: commits everything that has been read last, as `git add -A` would, and also the files of
# repositories inside. Its argument is the message. Prints the commit's name, all files in it, and what is left.
index=$dir/kelvo-index
next=$dir/kelvo-next
cp -p "$index" "$next" || exit
GIT_INDEX_FILE=$next git ls-files -i -c --exclude-standard | git check-ignore --stdin |
  GIT_INDEX_FILE=$next git update-index --force-remove --stdin && mv -f "$next" "$dir/index" || exit
# A filter that doesn't work here says why.
git add -u . || exit
files=$(git diff --cached --name-only)
[ ! "$files" ] && [ ! -e "$dir/MERGE_HEAD" ] || git commit -q --no-verify -m "$1" || exit
printf '%s\0%s\0' "$(git rev-parse --short HEAD)" "$files"
git diff --name-only
