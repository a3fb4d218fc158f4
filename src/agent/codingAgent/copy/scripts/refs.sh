# refs.sh: changes branches, tags and stashes. Each line of its input is a name, like `refs/heads/main` or
# `stash/COMMIT`, and its new commit if it isn't gone. Prints the names of those that git refuses.
changes=$(cat)
refs=$(printf '%s\n' "$changes" | sed -n 's/^\(refs\/[^ ]*\) \(..*\)$/update \1 \2/p; s/^\(refs\/[^ ]*\) $/delete \1/p')
[ ! "$refs" ] || printf '%s\n' "$refs" | git update-ref --stdin 2> /dev/null ||
  # One of them may be in the way of another. The rest still counts.
  printf '%s\n' "$refs" | sort | while read -r change name commit; do
    printf '%s\n' "$change $name $commit" | git update-ref --stdin || echo "$name"
  done
# The latest stash comes first, but has to be stored last.
printf '%s\n' "$changes" | grep '^stash/' | sed -n '1!G; h; $p' | while read -r name commit; do
  hidden=
  [ "$IS_COPY" ] || [ ! "$commit" ] || ! new=$(git ls-tree -r --name-only "$commit^3" 2> /dev/null) || {
    ! printf '%s\n' "$new" | git check-ignore -q --no-index --stdin || hidden=yes
    # It may bring its own rules.
    ! { printf '%s\n' "$new"; git diff-tree -r --name-only "$commit^1" "$commit"; } | grep -qi '\.gitignore"\{0,1\}$' || hidden=yes
  }
  if [ "$hidden" ]; then
    # Whoever takes it back would get files that nobody sees.
    echo "$name"
  elif [ "$commit" ]; then
    git stash store -q -m "$(git log -1 --format=%s "$commit" --)" "$commit" || echo "$name"
  else
    number=$(git log -g --format=%H refs/stash -- | grep -nxF "${name#stash/}" | head -n 1 | cut -d : -f 1)
    [ ! "$number" ] || git stash drop -q "stash@{$((number - 1))}"
  fi
done
