/** Git's settings as they apply in a folder, from all files. Starting git takes time, so it lists them once. */
import type { Env } from '../../../shared/env.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import type { GitSetting } from './gitSetting.ts';

export interface FoundSetting extends GitSetting {
  /** What the setting applies to: `system`, `global`, `local`, `worktree`, or `command` alone. */
  readonly scope: string;
  /** The file that contains it. It may be relative to the folder. */
  readonly file: string;
}

const LIST = ['config', '--list', '--show-scope', '--show-origin', '-z'];
const LIST_MS = 30_000;

/**
 * Returns the settings in git's order, in which the last value of a key is the one that counts. Outside
 * a repository, these are the engineer's and the system's. `selectors` are options that come before
 * git's subcommand. Rejects with git's message.
 */
export async function findSettings(
  cwd: string,
  selectors: readonly string[],
  env: Env,
): Promise<FoundSetting[]> {
  const options = { cwd, env, timeoutMs: LIST_MS };
  const { code, stdout, stderr, reason } = await runProgram(
    'git',
    [...selectors, ...LIST],
    options,
  );
  if (code !== 0 || reason) {
    // If the list is incomplete, programs that it lacks would run.
    const why = [reason && `(${reason})`, stderr.trim()].filter(Boolean).join(' ');
    throw new Error(`git's settings could not be listed: ${why}`);
  }
  const fields = stdout.split('\0');
  const settings: FoundSetting[] = [];
  for (let at = 0; at + 2 < fields.length; at += 3) {
    const [scope = '', origin = '', setting = ''] = fields.slice(at, at + 3);
    const [key = '', ...lines] = setting.split('\n');
    const value = lines.length > 0 ? lines.join('\n') : undefined;
    settings.push({ key, value, scope, file: origin.replace(/^file:/, '') });
  }
  return settings;
}

/** Returns whether the repository's own settings name it, and not only the engineer's or the system's. */
export const isOfRepository = ({ scope }: FoundSetting): boolean =>
  scope === 'local' || scope === 'worktree';

/** Returns the value that counts, or undefined if there is none. Keys are in lower case. */
export const valueOf = (settings: readonly FoundSetting[], key: string): string | undefined =>
  settings.findLast((setting) => setting.key === key)?.value;
