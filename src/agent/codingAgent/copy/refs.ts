import type { Refs, WorktreeLook } from '../checkout/look.ts';
import type { State } from '../checkout/state.ts';
/**
 * Brings the branches, tags and stashes of both sides together. Each is compared with what its own side had
 * last, so that what somebody has deleted doesn't come back. A run never changes those of the engineer.
 */
import { branchWord, hasOwnCommits, keepOnBranch } from './branches.ts';
import { fetchWork } from './fetchWork.ts';
import type { Pair } from './pair.ts';
import { reasonOf } from './reasonOf.ts';
import { CHANGE_REFS } from './scripts.ts';

type Change = readonly [name: string, commit: string | undefined];

function changesBetween(before: Refs, after: Refs): Change[] {
  const names = new Set([...before.keys(), ...after.keys()]);
  return [...names].flatMap((name) =>
    before.get(name) === after.get(name) ? [] : [[name, after.get(name)] as const],
  );
}

/** Nobody looks through more, and a command can create any number. */
const MAX_CHANGES = 200;

/** Git would take any other name for an option, or for something else. */
const USUAL = /^(?:refs\/(?:heads|tags)\/(?!HEAD$)(?!-)\S+|stash\/[0-9a-f]+)$/;

/** Returns whether a run may create or change this branch, tag or stash. */
export async function mayChange(pair: Pair, name: string, theirs: Refs): Promise<boolean> {
  const { worktree, name: session, memory } = pair;
  const isOwn =
    name === memory.chosen ||
    memory.own.has(name) ||
    `${name}.`.startsWith(`refs/heads/${session}.`);
  if (isOwn || theirs.has(name)) return isOwn;
  if (name !== '' && !USUAL.test(name)) return false;
  // A short name may already have a meaning, or get one when the engineer fetches.
  const [, short = ''] = /^refs\/\w+\/(.*)$/.exec(name) ?? [];
  return short === '' || (await worktree.run(FIND_MEANING, { args: [short] })) === '';
}

const FIND_MEANING = `
git rev-parse -q --verify --end-of-options "$1"
git remote | grep -xF "\${1%%/*}"
true
`;

/** The branch that is checked out has moved with the files. */
export function withBranch(refs: Refs, { branch, head }: State): Map<string, string> {
  const moved = new Map(refs);
  return branch && head ? moved.set(branch, head) : moved;
}

/** Returns whether anything has changed. */
export async function syncRefs(
  pair: Pair,
  look: WorktreeLook,
  ours: Map<string, string>,
): Promise<boolean> {
  const { copy, worktree, memory } = pair;
  const theirs = withBranch(look.refs, memory.last);
  const isOther = ([name, commit]: Change, other: Refs) =>
    name !== memory.last.branch && other.get(name) !== commit;
  const incoming = changesBetween(memory.theirs, theirs).filter((each) => isOther(each, ours));
  const outgoing = changesBetween(memory.ours, ours)
    .filter((each) => isOther(each, theirs) && USUAL.test(each[0]))
    .slice(0, MAX_CHANGES);
  const taken = new Set(incoming.map(([name]) => name));
  for (const change of outgoing) {
    const [name] = change;
    const isElsewhere = (look.checkedOut.get(name) ?? worktree.root) !== worktree.root;
    try {
      await bringOut(pair, theirs, change, taken.has(name) || isElsewhere);
    } catch (error) {
      const why = reasonOf(error);
      console.warn(`[coding-agent] ${name} stays in the copy:`, why);
      // Most tags come from elsewhere.
      if (name.startsWith('refs/tags/')) continue;
      pair.tell(`The agent's ${name.replace('refs/heads/', 'branch ')} stays in its copy: ${why}`);
      pair.isOut = false;
      // So that it counts as changed the next time.
      ours.delete(name);
    }
  }
  if (incoming.length > 0) {
    await copy.run(CHANGE_REFS, { input: incoming.map(refLine).join('') });
    incoming.forEach((change) => setRef(ours, change));
  }
  Object.assign(memory, { theirs, ours });
  return incoming.length + outgoing.length > 0;
}

const refLine = ([name, commit = '']: Change) => `${name} ${commit}\n`;

const setRef = (refs: Map<string, string>, [name, commit]: Change) =>
  commit ? refs.set(name, commit) : refs.delete(name);

async function bringOut(
  pair: Pair,
  theirs: Map<string, string>,
  change: Change,
  isTaken: boolean,
): Promise<void> {
  const [name, commit] = change;
  const { worktree, name: session, memory } = pair;
  const { own } = memory;
  const set = async () => {
    const failed = await worktree.run(CHANGE_REFS, { input: refLine(change) });
    if (failed === '') setRef(theirs, change);
    return failed === '';
  };
  if (commit === undefined) {
    // The session's own branch only goes if another one has its commits.
    const last = name === `refs/heads/${session}` ? theirs.get(name) : undefined;
    const isRenamed = last !== undefined && !(await hasOwnCommits(worktree, last, '', session));
    if ((own.delete(name) || isRenamed) && !isTaken) await set();
    return;
  }
  await fetchWork(pair, [commit]);
  if (!isTaken && (await mayChange(pair, name, theirs)) && (await set())) {
    if (name !== memory.chosen) own.add(name);
  } else if (!name.startsWith('refs/tags/') && (await hasOwnCommits(worktree, commit))) {
    const branch = name.replace('refs/heads/', '');
    const isOwn = branch.startsWith(`${session}.`);
    const kept = isOwn ? branch : `${session}.${branchWord(branch)}`;
    own.add(`refs/heads/${await keepOnBranch(worktree, kept, commit)}`);
  }
}

/**
 * Lets git in the copy refuse to check out branches that the engineer has checked out elsewhere, as it does
 * in any worktree.
 */
export async function markCheckedOut(pair: Pair, { checkedOut }: WorktreeLook): Promise<void> {
  const { copy, worktree } = pair;
  const elsewhere = [...checkedOut].filter(([, folder]) => folder !== worktree.root);
  const known = elsewhere.join('\n');
  if (known === (pair.elsewhere ?? '')) return;
  await copy.run(MARK, { args: elsewhere.flat() });
  pair.elsewhere = known;
}

const MARK = `
rm -rf "$dir/worktrees"
number=0
while [ $# -gt 0 ]; do
  each=$dir/worktrees/$((number += 1))
  mkdir -p "$each" && echo "ref: $1" > "$each/HEAD" && echo "$2/.git" > "$each/gitdir" &&
    echo ../.. > "$each/commondir" && : > "$each/locked" || exit
  shift 2
done
`;
