# outgoing.sh: prints what of the run's new state the worktree may get. Nobody would see what commands leave in
# files that git ignores, and such a file may be a hook. So these stay as they were, unless they are staged or
# listed in the input, because the run's file tools have written them. If a rule comes later than the file, the file
# goes, unless the engineer has changed it. Fails if the worktree can't take the rest.
# Its arguments are the last state and the new one, each with its last commit and its branch, and the names that git
# may give to what the tools have written, each before the file's path. The last one lists the repositories that the
# engineer has inside the worktree.
from=$1 old=$2 branch=$3 to=$4 new=$5 nested=$8
fail() { echo "$1" >&2; exit 1; }
# Only this is as git has checked it.
[ "$(git cat-file commit "$to" | sed '1,/^$/d')" = "branch $6
head $new" ] || fail 'it names another commit'
written=$(cat)
# All that commands have ever changed.
by_run=$dir/kelvo-by-run
: >> "$by_run" || exit

# Most commands only write, add and delete files that everybody sees. The rest takes longer.
is_plain() {
  # Anything else becomes a colon.
  changes=$(git diff-tree -r --no-renames --no-abbrev "$from" "$to" |
    sed -e 's/^:[01]00[0-9]* [01]00[0-9]* [0-9a-f]* [0-9a-f]* \([AMD]\)	files\/\([^":]*\)$/\1 \2/' -e t -e 's/.*/:/' -e q)
  case $changes in '' | *:* | *.[Gg][Ii][Tt]*) return 1 ;; esac
  case "
$changes" in
    *'
A '*) ! git ls-tree -r "$to:index" | grep -q '^160000 ' || return ;;
  esac
  paths=$(printf '%s\n' "$changes" | while IFS= read -r change; do
    place=${change#??}
    printf '%s\n' "$place"
    case $change in A*) ;; *) continue ;; esac
    # Something that git ignores may be in the place of a new file or its folder.
    until [ -e "$place" ] || [ -L "$place" ]; do
      case $place in */*) place=${place%/*} ;; *) continue 2 ;; esac
    done
    [ "$place" != "${change#??}" ] && [ -d "$place" ] && [ ! -L "$place" ] || { echo :; break; }
  done)
  case $paths in *:*) return 1 ;; esac
  # That is its code if none is ignored.
  printf '%s\n' "$paths" | git check-ignore --no-index --stdin > /dev/null
  [ $? -eq 1 ]
}
if [ "$old" = "$new" ] && [ ! "$nested" ] && is_plain; then
  new=$(printf '%s\n' "$paths" | grep -vxF -e "$written" -f "$by_run")
  [ ! "$new" ] || printf '%s\n' "$new" >> "$by_run" || exit
  echo "$to"
  exit
fi

lists=$dir/kelvo-lists
rm -rf "$lists" && mkdir -p "$lists/rules" || exit
parts=$(git ls-tree "$to") || exit
changed=$(git diff-tree -r --no-renames --no-abbrev "$from:files" "$to:files") || exit
# A program that a command has left running can have changed them since.
printf '%s\n' "$7" > "$lists/names" && printf '%s\n' "$changed" | awk -F '\t' '
  list == "names" { isKnown[$0]; next }
  { split($1, part, " "); if ((part[4] "\t" $2) in isKnown) print $2 }
' list=names "$lists/names" list= - > "$lists/written" || exit

# What is in there has its own rules, and maybe hooks. The run doesn't even see it.
[ ! "$nested" ] || {
  printf '%s\n' "$nested" > "$lists/nested" && inside=$(printf '%s\n' "$changed" | awk -F '\t' '
    list == "nested" { sub(/"$/, ""); isNested[$0]; next }
    { for (folder in isNested) if (index($2, folder) == 1) { print $2; exit } }
  ' list=nested "$lists/nested" list= -) || exit
  [ ! "$inside" ] || fail "$inside is in another repository"
}

# The engineer's git would obey what a rebase still has to do.
check_doing() {
  for name in rebase-merge/git-rebase-todo sequencer/todo; do
    ! git cat-file blob "$to:doing/$name" 2> /dev/null |
      grep -qvE '^(#.*|(pick|reword|edit|squash|fixup|drop|revert|noop)( .*)?|)$' ||
      fail 'the agent has left a rebase that would start programs'
  done
  # A shell would leave out a NUL.
  find_moved() { git cat-file blob "$1:doing/rebase-merge/head-name" 2> /dev/null | tr '\000' '?'; }
  moved=$(find_moved "$to")
  case $moved in
    '' | 'detached HEAD' | "$branch" | "$(find_moved "$from")") ;;
    *) fail "the agent has left a rebase of $moved" ;;
  esac
  # Git would write the files of a third parent without a word. A name could get its meaning later.
  stashed=$(git cat-file blob "$to:doing/rebase-merge/autostash" 2> /dev/null | tr '\000' '?')
  [ ! "$stashed" ] || case $(git rev-list --parents -n 1 "$stashed" -- 2> /dev/null) in
    "$stashed "*' '*' '*) false ;;
    "$stashed "*) ;;
    *) false ;;
  esac || fail 'the agent has left a rebase that would add files'
}
case $parts in *doing*) check_doing ;; esac

# The new state decides what is ignored, and an empty folder has no rules besides those.
git ls-tree -r "$to:files" | grep -i '[/	"]\.git\(ignore\|attributes\)"\{0,1\}$' |
  GIT_INDEX_FILE=$lists/index git update-index --index-info &&
  GIT_INDEX_FILE=$lists/index git checkout-index -a -q --prefix="$lists/rules/" || exit
# With these attributes, git writes other rules than those that are stored.
(
  export GIT_INDEX_FILE="$lists/index"
  git grep --cached -qE '^[^#].*\$Id|working-tree-encoding|filter=lfs' || exit 0
  ! git ls-files | grep -i 'ignore"\{0,1\}$' | git check-attr --cached --stdin working-tree-encoding ident filter |
    grep -vE ': (unspecified|unset)$' | grep -qE ': (working-tree-encoding|ident): |: filter: lfs$'
) || fail 'git would change what a .gitignore says'
# Git takes a colon at the beginning for a pattern of its own.
list_ignored() {
  sed 's/^\("\{0,1\}\):/\1.\/:/' > "$lists/paths"
  (cd "$lists/rules" && GIT_DIR=$dir GIT_WORK_TREE=. git check-ignore --no-index --stdin) < "$lists/paths" > "$lists/found"
  [ $? -le 1 ] && sed 's/^\("\{0,1\}\)\.\/:/\1:/' "$lists/found"
}

: > "$lists/staged" && { printf '%s\n' "$changed" | cut -s -f 2; cat "$by_run"; } | list_ignored > "$lists/ignored" || exit
git ls-tree -r "$to:index" > "$lists/index-entries" || exit
[ ! -s "$lists/ignored" ] || cut -f 2 "$lists/index-entries" > "$lists/staged" || exit
# Git shows nothing of what is in the place of a submodule, and some disks ignore letter case.
grep '^160000 ' "$lists/index-entries" | cut -f 2 | tr -d '"' > "$lists/links"
[ ! -s "$lists/links" ] || { printf '%s\n' "$changed" | cut -s -f 2; cat "$by_run"; } | awk '
  list == "links" { isLink[tolower($0)]; next }
  { folder = tolower($0); gsub(/"/, "", folder); while (sub(/\/[^\/]*$/, "", folder)) if (folder in isLink) { print; next } }
' list=links "$lists/links" list= - >> "$lists/ignored" || exit
printf '%s\n' "$changed" | awk -F '\t' -v none="$(printf "%0${#to}d" 0)" -v new="$lists/new" '
  list == "written" { isWritten[$0] }
  list == "staged" { isStaged[$0] }
  list == "ignored" && !($0 in isWritten) && !($0 in isStaged) { isHidden[$0] }
  list == "by run" { isByRun[$0]; if ($0 in isHidden) print "0 " none "\t" $0 }
  list == "changed" && NF > 1 && !($2 in isByRun) {
    if ($2 in isHidden) {
      split($1, old, " ")
      print (old[1] ~ /^:0+$/ ? 0 : substr(old[1], 2)) " " old[3] "\t" $2
    } else if (!($2 in isWritten)) print $2 > new
  }' list=written "$lists/written" list=staged "$lists/staged" list=ignored "$lists/ignored" \
  list='by run' "$by_run" list=changed - > "$lists/former" || exit
[ ! -e "$lists/new" ] || cat "$lists/new" >> "$by_run" || exit
[ ! -s "$lists/former" ] || {
  export GIT_INDEX_FILE="$lists/index"
  git read-tree "$to:files" && git update-index --index-info < "$lists/former" && files=$(git write-tree) || exit
  tree=$(git ls-tree "$to" | sed "s/ [0-9a-f]*	files$/ $files	files/" | git mktree) || exit
  parents=$(git log -1 --format=%P "$to" | sed 's/[0-9a-f][0-9a-f]*/-p &/g')
  to=$(git cat-file commit "$to" | sed '1,/^$/d' | git commit-tree "$tree" $parents) || exit
}

# Somebody who resets the worktree also writes files that only the new commit or a conflict names.
is_named=
[ "$old" = "$new" ] || [ ! "$new" ] || is_named=yes
case $parts in *conflicts*) is_named=yes ;; esac
[ ! "$is_named" ] || {
  {
    [ ! "$new" ] || {
      git diff-tree -r --name-only --no-renames --diff-filter=A "${old:-$(git mktree < /dev/null)}" "$new"
      git diff-tree -r --name-only --no-renames --diff-filter=A "$to:index" "$new"
    } | sort | uniq -d
    git ls-tree -r --name-only "$to" conflicts/ | sed 's/^\("\{0,1\}\)conflicts\/.\//\1/'
  } | list_ignored > "$lists/named" || exit
  [ ! -s "$lists/named" ] || ! lost=$(git ls-tree -r --name-only "$from:files" | grep -m 1 -xF -f "$lists/named") ||
    fail "$lost would be lost"
}

# Git overwrites whatever it ignores. There can be such a file in place of a new one or its folder, or a folder with
# such files.
export GIT_INDEX_FILE="$dir/kelvo-index" GIT_LITERAL_PATHSPECS=1
lost=$(git diff-tree -r -z --name-only --no-renames --diff-filter=AT "$from:files" "$to:files" | xargs -0 sh -c '
  for new; do
    path=$new
    until [ -e "$path" ] || [ -L "$path" ]; do
      case $path in */*) path=${path%/*} ;; *) continue 2 ;; esac
    done
    [ "$path" = "$new" ] || [ ! -d "$path" ] || [ -L "$path" ] || continue
    [ -e "$path/.git" ] || [ "$(git ls-files -o -- "$path")" ] || continue
    printf %s "$path"
    exit 255
  done' sh 2> /dev/null)
[ ! "$lost" ] || fail "$lost would be lost"
echo "$to"
