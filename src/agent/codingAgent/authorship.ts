import { runSafeGit } from './safeGit.ts';

/** Options for git's command line that make Kelvo the author. */
export const AS_KELVO = ['-c', 'user.name=Kelvo', '-c', 'user.email=kelvo@localhost'];

/**
 * Returns the options that a commit needs to have an author. That is the engineer, or Kelvo if git
 * doesn't know the engineer's name, because it would refuse to commit then.
 */
export async function authorOptions(folder: string): Promise<readonly string[]> {
  try {
    await runSafeGit(folder, ['var', 'GIT_AUTHOR_IDENT']);
    return [];
  } catch {
    return AS_KELVO;
  }
}
