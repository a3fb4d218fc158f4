import { runSafeGit } from './safeGit.ts';

/** Kelvo as the author, for git's command line. */
export const AS_KELVO = ['-c', 'user.name=Kelvo', '-c', 'user.email=kelvo@localhost'];

/** Work is committed under the engineer's name. Where git knows none, it would refuse to commit at all. */
export async function authorOptions(folder: string): Promise<readonly string[]> {
  try {
    await runSafeGit(folder, ['var', 'GIT_AUTHOR_IDENT']);
    return [];
  } catch {
    return AS_KELVO;
  }
}
