# repository.sh: makes the engineer's objects the copy's alternates, and gives it their latest settings, but nothing else
# of their repository. If the first argument is `new`, the copy gets a new repository with the branches and tags of
# the input. The files stay as they are, and so does Kelvo's index, which knows them.
kind=$1 format=$2 objects=$3 large_files=$4 settings=$5 shallow=$6 sparse=$7 exclude=$8 attributes=$9
[ "$kind" = new ] || { [ -f "$dir/HEAD" ] && [ -d "$dir/refs" ]; } || exit
[ -d "$dir" ] && [ ! -L "$dir" ] || { rm -rf "$dir" && mkdir -p "$dir"; } || exit
[ "$kind" != new ] || {
  empty() { find "$dir" -mindepth 1 -maxdepth 1 ! -name kelvo-index ! -name modules -exec rm -rf {} +; }
  # A command can have removed permissions.
  empty 2> /dev/null || { chmod -R u+rwX "$dir"; empty; } || exit
}
# With branches in files, because Kelvo writes some itself. Commands can have written other settings.
rm -rf "$dir/config" && GIT_DEFAULT_REF_FORMAT=files git init -q --template= --object-format="$format" . || exit
printf '[include]\n\tpath = kelvo-config\n' >> "$dir/config" && printf %s "$settings" > "$dir/kelvo-config" || exit
[ -e .git ] || printf 'gitdir: %s\n' "$dir" > .git || exit
[ "$kind" != new ] || cat > "$dir/packed-refs" || exit

mkdir -p "$dir/objects/info" "$dir/info" "$dir/kelvo-lent/objects" || exit
# Git LFS looks for its files next to the alternates, but they may be anywhere.
ln -sfn "$large_files" "$dir/kelvo-lent/lfs" || exit
printf '%s\n' "$objects" "$dir/kelvo-lent/objects" > "$dir/objects/info/alternates" || exit
write_if_any() { if [ "$2" ]; then printf %s "$2" > "$1"; else rm -f "$1"; fi; }
write_if_any "$dir/shallow" "$shallow" && write_if_any "$dir/info/sparse-checkout" "$sparse" || exit
# A program that merges files may be one of the copy's, like a filter.
[ ! "$IS_UNGUARDED" ] || attributes="$attributes
* !merge"
printf %s "$exclude" > "$dir/info/exclude" && printf %s "$attributes" > "$dir/info/attributes"
