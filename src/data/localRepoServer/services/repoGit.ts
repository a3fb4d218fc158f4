import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

import { runGit } from '../../../shared/git.ts';
import { redactRemoteUrl } from './remoteUrl.ts';

// What the list of repositories asks git about a folder.

export async function isInWorkTree(folder: string): Promise<boolean> {
  const { stdout } = await runGit(folder, ['rev-parse', '--is-inside-work-tree']);
  return stdout.trim() === 'true';
}

/**
 * Returns the branch that is checked out now, like `readCheckout`, or undefined if the folder's own file
 * doesn't say. Every card needs this, and starting git takes much longer.
 */
export async function readBranch(folder: string): Promise<string | undefined> {
  const head = await readFile(join(folder, '.git', 'HEAD'), 'utf8').catch(() => '');
  if (/^[\da-f]+\s*$/.test(head)) return 'HEAD';
  // The name in other formats of a repository is ".invalid".
  return /^ref: refs\/heads\/([^.\s]\S*)/.exec(head)?.[1];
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
