import { runSafeGit } from './safeGit.ts';

/** Git's settings that make Kelvo the author. */
export const KELVO = { 'user.name': 'Kelvo', 'user.email': 'kelvo@localhost' };

/** The same as options for git's command line. */
export const AS_KELVO = Object.entries(KELVO).flatMap(([key, value]) => ['-c', `${key}=${value}`]);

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
