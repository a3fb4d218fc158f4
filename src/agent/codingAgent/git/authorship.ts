import { type FoundSetting, valueOf } from './foundSettings.ts';
import { runSafeGit } from './safeGit.ts';

/** Git's settings that make Kelvo the author. */
export const KELVO = { 'user.name': 'Kelvo', 'user.email': 'kelvo@localhost' };

/** The same as options for git's command line. */
export const AS_KELVO = Object.entries(KELVO).flatMap(([key, value]) => ['-c', `${key}=${value}`]);

/**
 * Returns whether git knows the engineer's name and address. Otherwise, it would refuse to commit. It can
 * also find them outside its settings.
 */
export async function knowsEngineer(
  folder: string,
  settings: readonly FoundSetting[],
): Promise<boolean> {
  if (valueOf(settings, 'user.name') && valueOf(settings, 'user.email')) return true;
  return await runSafeGit(folder, ['var', 'GIT_AUTHOR_IDENT']).then(
    () => true,
    () => false,
  );
}
