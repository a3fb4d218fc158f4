import { runGit } from '../../../shared/git.ts';
import { redactRemoteUrl } from './remoteUrl.ts';

// What the list of repositories asks git about a folder.

export async function isInWorkTree(folder: string): Promise<boolean> {
  const { stdout } = await runGit(folder, ['rev-parse', '--is-inside-work-tree']);
  return stdout.trim() === 'true';
}

interface Checkout {
  /** "HEAD" if a commit is checked out without a branch. */
  readonly currentBranch?: string;
  /** The address of "origin", without credentials. */
  readonly remote?: string;
}

/** Leaves out everything that git can't determine. */
export async function readCheckout(folder: string): Promise<Checkout> {
  const [branch, origin] = await Promise.all([
    runGit(folder, ['symbolic-ref', '--quiet', '--short', 'HEAD']),
    runGit(folder, ['remote', 'get-url', 'origin']),
  ]);
  const currentBranch = branch.code === 1 ? 'HEAD' : branch.stdout.trim();
  const remote = redactRemoteUrl(origin.stdout.trim());
  return { ...(remote && { remote }), ...(currentBranch && { currentBranch }) };
}
