/** What git needs to know of the engineer in a command, where it can't read their own settings. */
import { realpathSync, statSync } from 'node:fs';
import { dirname, join, resolve, sep } from 'node:path';

import { isWithin } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { authorOptions, KELVO } from '../git/authorship.ts';
import { type GitSetting, settingText } from '../git/gitSetting.ts';
import { runSafeGit } from '../git/safeGit.ts';

export interface GitSettings {
  /** What belongs in the commands' `~/.gitconfig`. */
  readonly config: string;
  /** Files that the settings name. Their content counts as a part of the settings. */
  readonly files: readonly string[];
}

/** What commits and files depend on. The rest may contain logins. */
const USED =
  /^(?:author|blame|commit|committer|core|diff|fetch|filter|i18n|init|lfs|mailmap|merge|protocol|pull|rebase|safe|submodule|url|user)\.|^http\.(?:.*\.)?(?:proxy|ssl(?:cainfo|verify))$/;
/** Nobody could answer an editor, and the monitor would go on running after the command. */
const INTERACTIVE = /^core\.(?:askpass|editor|fsmonitor)$/;
/**
 * Logins, and what needs the engineer's keys. A proxy's address may have no scheme before the login, and
 * some people keep a password next to their name.
 */
const SECRET =
  /^url\..*@|:\/\/[^/\s]*@|proxy\n.*@|^\w+\.(?:gpgsign|signingkey)$|^user\.(?!(?:email|name|useconfigonly)$)/m;

const NAMES_FILE =
  /^(?:blame\.ignorerevsfile|commit\.template|core\.(?:attributes|excludes)file|diff\.orderfile|http\.(?:.*\.)?sslcainfo|mailmap\.file)$/;

const INCLUDES = /^include(?:if\.[^]*)?\.path$/;

/**
 * Reads the engineer's own settings as they apply in the worktree, because some apply only to certain
 * repositories. Rejects if git can't read them either, or if commands could change them.
 */
export async function readGitSettings(worktree: string, home: string): Promise<GitSettings> {
  const [list, author] = await Promise.all([
    runSafeGit(worktree, ['config', '--list', '--show-scope', '--show-origin', '-z']),
    authorOptions(worktree),
  ]);
  const config: string[] = [];
  const files = new Set<string>();
  const absolute = (path: string, from = worktree) =>
    resolve(
      from,
      path.replace(/^~(?=\/)/, () => home),
    );
  const isInWorktree = (path: string) => absolute(path).startsWith(worktree + sep);
  const addFile = (path: string) => {
    if (isInWorktree(path)) return;
    if (!statSync(absolute(path), { throwIfNoEntry: false })?.isFile()) return;
    // The sandbox on a Mac also checks where a link leads.
    files.add(absolute(path)).add(realpathSync(absolute(path)));
  };
  // The scope, the file, and the name with its value, which is missing if the name alone means "yes".
  const fields = list.split('\0');
  for (let at = 0; at + 2 < fields.length; at += 3) {
    const [scope, place = '', setting = ''] = fields.slice(at, at + 3);
    const [key = '', ...lines] = setting.split('\n');
    const value = lines.length > 0 ? lines.join('\n') : undefined;
    const origin = place.replace(/^file:/, '');
    const included = INCLUDES.test(key) && value && absolute(value, dirname(absolute(origin)));
    if (included && isInWorktree(included) && !isWithin(join(worktree, '.git'), included)) {
      throw new Error(
        `Git's settings include ${included}, so the agent could change what your own git runs. Remove "${key}" from ${absolute(origin)} first.`,
      );
    }
    // Anybody's commits may decide what is in the worktree, and so name any file.
    if (scope === 'command' || isInWorktree(origin)) continue;
    if (scope === 'system') addFile(origin);
    if (value && NAMES_FILE.test(key)) addFile(value);
    if (scope === 'global' && isForCommands(key, value)) config.push(settingText({ key, value }));
  }
  if (author.length > 0) {
    config.push(...Object.entries(KELVO).map(([key, value]) => settingText({ key, value })));
  }
  return { config: config.join(''), files: [...files] };
}

const isForCommands = (key: string, value: string | undefined) =>
  USED.test(key) && !INTERACTIVE.test(key) && !isSecret({ key, value });

export const isSecret = ({ key, value }: GitSetting): boolean => SECRET.test(`${key}\n${value}`);
