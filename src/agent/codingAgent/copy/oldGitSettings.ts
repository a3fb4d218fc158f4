/** The old way, which goes. */
import { realpathSync, statSync } from 'node:fs';
import { join, resolve, sep } from 'node:path';

import { authorOptions, KELVO } from '../git/authorship.ts';
import { settingText } from '../git/gitSetting.ts';
import { gitOf } from './fetchCommits.ts';

export interface GitSettings {
  /** What belongs in the commands' `~/.gitconfig`. */
  readonly config: string;
  /** Files that the settings name. Their content counts as a part of the settings. */
  readonly files: readonly string[];
}

/** What commits and files depend on. The rest may contain logins. */
const USED =
  /^(?:author|blame|commit|committer|core|diff|fetch|filter|i18n|init|lfs|mailmap|merge|protocol|pull|rebase|safe|submodule|url|user)\.|^http\.(?:.*\.)?(?:proxy|ssl(?:cainfo|verify))$/;
/** Logins, and what needs the engineer's keys. A proxy's address may have no scheme before the login. */
const SECRET = /^url\..*@|:\/\/[^/\s]*@|proxy\n.*@|^\w+\.(?:gpgsign|signingkey)$/m;

const NAMES_FILE =
  /^(?:blame\.ignorerevsfile|commit\.template|core\.(?:attributes|excludes)file|diff\.orderfile|http\.(?:.*\.)?sslcainfo|mailmap\.file)$/;

/**
 * Reads the settings as they apply in the worktree. `gitDir` is the engineer's folder for it, because
 * some settings apply only to certain repositories. Commands can read the repository at `borrowed`
 * anyway. Rejects if git can't read the settings either.
 */
export async function readGitSettings(
  root: string,
  home: string,
  gitDir = join(root, '.git'),
  borrowed = gitDir,
): Promise<GitSettings> {
  const git = gitOf(root, gitDir);
  const [list, author] = await Promise.all([
    git('config', '--list', '--show-scope', '--show-origin', '-z'),
    authorOptions(root),
  ]);
  const config: string[] = [];
  const files = new Set<string>();
  const absolute = (path: string) =>
    resolve(
      root,
      path.replace(/^~(?=\/)/, () => home),
    );
  const isIn = (folder: string, path: string) => absolute(path).startsWith(folder + sep);
  const addFile = (path: string) => {
    if (isIn(root, path) || isIn(borrowed, path)) return;
    if (!statSync(absolute(path), { throwIfNoEntry: false })?.isFile()) return;
    // The sandbox on a Mac also checks where a link leads.
    files.add(absolute(path)).add(realpathSync(absolute(path)));
  };
  // The scope, the file, and the name with its value, which is missing if the name alone means "yes".
  const fields = list.split('\0');
  for (let at = 0; at + 2 < fields.length; at += 3) {
    const [scope, place = '', setting = ''] = fields.slice(at, at + 3);
    const origin = place.replace(/^file:/, '');
    const [key = '', ...lines] = setting.split('\n');
    const value = lines.length > 0 ? lines.join('\n') : undefined;
    // Commands may have written what is in the worktree, to read any file.
    if (scope === 'command' || isIn(root, origin)) continue;
    if (value && NAMES_FILE.test(key)) addFile(value);
    if (scope !== 'global') addFile(origin);
    else if (USED.test(key) && !SECRET.test(`${key}\n${value}`)) {
      config.push(settingText({ key, value }));
    }
  }
  if (author.length > 0) {
    config.push(...Object.entries(KELVO).map(([key, value]) => settingText({ key, value })));
  }
  return { config: config.join(''), files: [...files] };
}
