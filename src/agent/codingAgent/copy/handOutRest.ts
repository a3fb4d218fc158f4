/** Brings out what a run has left besides its branch and its files. All of it gets branches. */
import { branchWord, findTips, hasOwnCommits, keepOnBranch, keepTip } from './branches.ts';
import type { Checkout } from './checkout.ts';
import { fetchWork, type Lender } from './fetchWork.ts';
import { readNestedRepositories } from './nestedRepositories.ts';
import { reasonOf } from './reasonOf.ts';

interface RestOptions {
  readonly lender: Lender;
  /** What the names of the branches begin with. */
  readonly name: string;
  /** Called with what the engineer and the agent have to know. */
  readonly tell: (note: string) => void;
}

/**
 * Keeps the copy's other branches, its stashes and its tags. `head` is where the engineer's `branch`
 * goes next, so where it is now keeps nothing. Returns false if any have to stay in the copy.
 */
export async function handOutTips(
  copy: Checkout,
  { lender, name, tell }: RestOptions,
  branch: string,
  head = '',
): Promise<boolean> {
  const { worktree } = lender;
  let isDone = true;
  for (const tip of await findTips(copy, worktree, head, branch)) {
    try {
      await fetchWork(copy, lender, { commits: [tip.commit] });
      await keepTip(worktree, name, head, tip, branch);
    } catch (error) {
      const why = reasonOf(error);
      console.warn(`[coding-agent] ${tip.ref} stays in the copy:`, why);
      // Most tags come from elsewhere.
      if (tip.ref.startsWith('refs/tags/')) continue;
      isDone = false;
      tell(`The agent's ${tip.ref.replace('refs/heads/', 'branch ')} stays in its copy: ${why}`);
    }
  }
  return isDone;
}

/**
 * Keeps repositories that the run has created inside, also in the folders `linked`. Returns false if any
 * have to stay in the copy.
 */
export async function handOutNested(
  copy: Checkout,
  { lender, name, tell }: RestOptions,
  linked: readonly string[],
): Promise<boolean> {
  const { worktree } = lender;
  let isDone = true;
  for (const { path, commit } of await readNestedRepositories(copy, linked)) {
    const about = `${path} is a git repository itself, so its files aren't in the worktree, but`;
    try {
      await fetchWork(copy, lender, { commits: [commit] });
      if (!(await hasOwnCommits(worktree, commit, ''))) continue;
      const kept = await keepOnBranch(worktree, `${name}.${branchWord(path)}`, commit);
      tell(`${about} on the branch ${kept}.`);
    } catch (error) {
      isDone = false;
      tell(`${about} only in the agent's copy: ${reasonOf(error)}`);
    }
  }
  return isDone;
}
