/** Puts right what commands have done to the copy, as far as it keeps work from coming out. */
import type { Checkout } from './checkout.ts';
import { REMOVE_LOCKS } from './moveTo.ts';
import { BORROW, borrowed, INIT, type Original } from './prepareCopy.ts';

/** Removes what a command that was killed may have left. */
export const removeLocks = ({ run }: Checkout): Promise<string> => run(REMOVE_LOCKS);

/**
 * Gives the copy a repository, a branch and all permissions again, and leaves its files as they are,
 * except for pipes, where git would wait forever. `head` is the commit that the engineer has.
 */
export const mendCopy = ({ run }: Checkout, original: Original, head = ''): Promise<string> =>
  run(MEND, { args: [...borrowed(original), original.branch, head] });

/** Ends whatever is in progress, and checks out the branch that the engineer reviews. */
export const returnToBranch = ({ run }: Checkout, branch: string, head = ''): Promise<string> =>
  run(RETURN, { args: [branch, head] });

/** Brings a branch of the copy to the commit that the engineer has, unless it has others. */
const FORWARD = `
forward() {
  git merge-base --is-ancestor "refs/heads/$1" "$2" 2> /dev/null && git update-ref "refs/heads/$1" "$2"
}
`;

const RETURN = `
${FORWARD}
git rebase --abort 2> /dev/null || git am --abort 2> /dev/null
git bisect reset > /dev/null 2>&1
[ "$(git symbolic-ref -q HEAD)" = "refs/heads/$1" ] || forward "$1" "$2"
[ "$(git symbolic-ref -q HEAD)" = "refs/heads/$1" ] || git checkout -q -f "$1" --
`;

const MEND = `
${FORWARD}
chmod -R u+rwX .
find . -name .git -prune -o -type p -exec rm -f {} +
[ -d "$dir/objects" ] && [ ! -L "$dir" ] || { rm -rf "$dir"; ${INIT} . ; } || exit
${BORROW}
# A crash or a command can have damaged any of these, and git would refuse to work.
lost=
[ -d "$dir/refs" ] || { rm -f "$dir/refs"; lost=branches; }
mkdir -p "$dir/refs" && git rev-parse --git-dir > /dev/null 2>&1 || printf 'ref: refs/heads/%s\\n' "$1" > "$dir/HEAD" || exit
git ls-files --error-unmatch . > /dev/null 2>&1 || { rm -rf "$dir/index" && git read-tree HEAD; }
# Without its latest branches, it would go on from an old commit.
[ ! "$lost" ] && git rev-parse -q --verify HEAD > /dev/null && exit
git rev-parse -q --verify "refs/heads/$1" > /dev/null || {
  rm -f "$dir/refs/heads/$1"
  git update-ref "refs/heads/$1" "$2" || exit
}
forward "$1" "$2"
git symbolic-ref HEAD "refs/heads/$1" && git read-tree HEAD
`;
