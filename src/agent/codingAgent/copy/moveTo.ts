import { shellWord } from '../../../shared/shellWord.ts';
import type { Checkout } from './checkout.ts';
import { compareStates, type Step } from './compareStates.ts';
import { isIgnoreFile, KEEP_RULES } from './leftOut.ts';
import { lookAt, OTHERS } from './lookAt.ts';
import { QUOTED } from './quotedPath.ts';
import type { State } from './state.ts';

/**
 * Brings a checkout from one state to another. Files come first: git refuses, before it writes anything,
 * if one of them is no longer as in `from`, which has to be the state that was read last. The index
 * comes next, and only what has changed in it, so everything else stays staged or not. The commit comes
 * last. A move that was cut off therefore looks like unfinished work, and the next one completes it.
 * `step` is what `compareStates` returns, if that is already known.
 */
export async function moveTo(
  checkout: Checkout,
  from: State,
  to: State,
  step?: Step,
): Promise<void> {
  const { run, spareIndex, isCopy } = checkout;
  const { files, index } = step ?? (await compareStates(checkout, from, to));
  const hasNewRules = files.some(({ path }) => isIgnoreFile(path));
  // No command is running meanwhile.
  const before = isCopy ? REMOVE_LOCKS : hasNewRules ? KEEP_RULES : '';
  await run(before + MOVE, {
    args: [
      spareIndex,
      from.id,
      to.id,
      isCopy ? 'copy' : '',
      from.head ?? '',
      to.head ?? '',
      ...OTHERS.map((name) => to.others.get(name) ?? ''),
    ],
    input: index,
  });
}

/** What a git that was killed may have left, also for the branch that is checked out. */
export const REMOVE_LOCKS = `
for lock in "$dir"/*.lock "$dir"/refs/heads/*.lock "$dir"/refs/heads/*/*.lock "$dir"/refs/heads/*/*/*.lock; do
  [ ! -e "$lock" ] || rm -f "$lock"
done
`;

/** Prints those of its arguments that no link leads to: one in place of a folder leads to other files. */
const LIST_REACHED = `
root=$(pwd -P) known=
for path; do
  folder=./$path
  folder=\${folder%/*}
  [ "$folder" = "$known" ] || [ "$(cd -P "$folder" 2> /dev/null && pwd)" = "$root\${folder#.}" ] || continue
  known=$folder
  printf '%s\\0' "$path"
done
`;

/**
 * In a sparse checkout, new files are there wherever they are, and none disappears. In the copy, only
 * files that can't come out aren't as in `from`. If git can't write a file, for example because the disk
 * is full, those that it has written would look like somebody's changes, so they go back.
 */
const MOVE = `
index=$1 from=$2 to=$3 copy=$4 old=$5 new=$6
shift 6
move() { GIT_INDEX_FILE=$index git read-tree "$1" -u --no-sparse-checkout "$from" "$to" 2>&1; }
list() { git diff-tree -r -z --name-only --no-renames --diff-filter="$1" "$from" "$to"; }
why=$(move -m) || { [ "$copy" ] && why=$(move --reset); } || {
  printf '%s\\n' "$why" >&2
  # Otherwise, it may not have written anything, and there may be changes that it has refused to overwrite.
  case \${why#*: } in
    'unable to create '* | 'unable to write '* | 'cannot create '*) ;;
    *) exit 1 ;;
  esac
  list A | xargs -0 sh -c ${shellWord(LIST_REACHED)} sh | xargs -0 rm -f --
  list a | GIT_INDEX_FILE=$index git checkout-index -q -f -z --stdin
  exit 1
}
git update-index --index-info || exit
# Files that aren't checked out must not look deleted.
[ ! -f "$dir/info/sparse-checkout" ] ||
  GIT_INDEX_FILE=$index git -c ${QUOTED} ls-files -t | sed -n 's/^S //p' |
  git update-index --skip-worktree --stdin || exit
[ ! "$new" ] || [ "$new" = "$old" ] || git update-ref -m 'kelvo: work handed over' HEAD "$new" "$old" || exit
for name in ${OTHERS.join(' ')}; do
  if [ "$1" ]; then
    git update-ref "$name" "$1" || exit
    [ -f "$dir/MERGE_MSG" ] || git log -1 --format=%B "$1" > "$dir/MERGE_MSG"
  elif [ -f "$dir/$name" ]; then
    rm -f "$dir/$name" "$dir/MERGE_MSG" "$dir/MERGE_MODE"
  fi
  shift
done
`;

/** Returns whether all files are still as `moveTo` has left them. */
export async function isAsMoved(checkout: Checkout): Promise<boolean> {
  const { changed } = await lookAt(checkout, {
    env: { GIT_INDEX_FILE: checkout.spareIndex },
  });
  return changed.length === 0;
}
