/** How git works in a command, where it can't read the engineer's own settings. */
import { realpathSync, statSync } from 'node:fs';
import { dirname, join, resolve, sep } from 'node:path';

import { isWithin } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { shellWord } from '../../../shared/shellWord.ts';
import { KELVO, knowsEngineer } from '../git/authorship.ts';
import {
  filtersForCommands,
  filtersIn,
  isForStorage,
  refuse,
  unusableFilters,
} from '../git/filters.ts';
import { type FoundSetting, isOfRepository, valueOf } from '../git/foundSettings.ts';
import { type GitSetting, settingText, settingVariables } from '../git/gitSetting.ts';
import { isSecret, withoutPasswords } from '../git/secretSettings.ts';

export interface GitSettings {
  /** What belongs in the commands' `~/.gitconfig`. */
  readonly config: string;
  /** Files that the settings name. Their content counts as a part of the settings. */
  readonly files: readonly string[];
  /** Override the settings of each repository that a command uses. */
  readonly variables: Readonly<Record<string, string>>;
}

/**
 * Keeps git from pushing if the command is worded in some other way. Git reads these settings before it
 * looks for an address, and fails if their value is neither yes nor no. The second one is for `git
 * send-pack`, which doesn't need `push`.
 */
const PUSH_BREAKERS: readonly GitSetting[] = [
  { key: 'push.followTags', value: 'Kelvo never pushes' },
  { key: 'push.gpgSign', value: 'Kelvo never pushes' },
];

const FOR_COMMANDS: readonly GitSetting[] = [
  ...PUSH_BREAKERS,
  ...Object.entries({
    // Commands can't read the engineer's keys.
    'commit.gpgSign': 'false',
    'tag.gpgSign': 'false',
    'tag.forceSignAnnotated': 'false',
    'merge.verifySignatures': 'false',
    'log.showSignature': 'false',
    // Maintenance can't write the records of other worktrees, and must not forget what they need. In the
    // background, it would end with the command.
    'gc.auto': '0',
    'maintenance.auto': 'false',
    'gc.reflogExpire': 'never',
    'gc.reflogExpireUnreachable': 'never',
    'gc.worktreePruneExpire': 'never',
    'repack.updateServerInfo': 'false',
    // These would write to the repository's settings, or to what the engineer's git reads with theirs.
    'branch.autoSetupMerge': 'false',
    'rerere.enabled': 'false',
  }).map(([key, value]) => ({ key, value })),
];

/** What commits and files depend on. The rest may contain logins. */
const USED =
  /^(?:author|blame|commit|committer|core|diff|fetch|filter|i18n|init|lfs|mailmap|merge|protocol|pull|rebase|safe|submodule|url|user)\.|^http\.(?:.*\.)?(?:proxy|ssl(?:cainfo|verify))$/;
/** Nobody could answer an editor, and the monitor would go on running after the command. */
const INTERACTIVE = /^core\.(?:askpass|editor|fsmonitor)$/;
const NAMES_FILE =
  /^(?:blame\.ignorerevsfile|commit\.template|core\.(?:attributes|excludes)file|diff\.orderfile|http\.(?:.*\.)?sslcainfo|mailmap\.file)$/;

const INCLUDES = /^include(?:if\.[^]*)?\.path$/;

/**
 * Returns how git has to work in commands. Rejects with a message for the engineer if commands could change
 * any of these settings, or read how the repository encrypts its files.
 */
export async function settingsForCommands(
  worktree: string,
  home: string,
  settings: readonly FoundSetting[],
): Promise<GitSettings> {
  const config: string[] = [];
  const files = new Set<string>();
  const absolute = (path: string, from = worktree) =>
    resolve(
      from,
      path.replace(/^~(?=\/)/, () => home),
    );
  // The worktree's own only keep files as they are stored, and would make git's messages very long.
  const engineers = settings.filter(({ scope }) => scope !== 'worktree');
  // Commands can read all of the repository's settings.
  refuse(unusableFilters(engineers.filter(isOfRepository)));
  const cached = decryptedInCache(engineers);
  if (cached !== undefined) {
    throw new Error(
      `Git keeps the decrypted text of files in the repository, and the agent's commands could read it there. Run "git config diff.${cached}.cachetextconv false", "git update-ref -d refs/notes/textconv/${cached}" and "git gc --prune=now" first.`,
    );
  }
  // Commands have a home folder of their own.
  const withHome = (setting: FoundSetting) => ({
    ...setting,
    value: setting.value?.replaceAll(/(?<!\S)~(?=\/)/g, () => shellWord(home)),
  });
  const isInWorktree = (path: string) => absolute(path).startsWith(worktree + sep);
  const addFile = (path: string) => {
    if (isInWorktree(path)) return;
    if (!statSync(absolute(path), { throwIfNoEntry: false })?.isFile()) return;
    // The sandbox on a Mac also checks where a link leads.
    files.add(absolute(path)).add(realpathSync(absolute(path)));
  };
  for (const { key, value, scope, file } of settings) {
    const included = INCLUDES.test(key) && value && absolute(value, dirname(absolute(file)));
    if (included && isInWorktree(included) && !isWithin(join(worktree, '.git'), included)) {
      throw new Error(
        `Git's settings include ${included}, so the agent could change what your own git runs. Remove "${key}" from ${absolute(file)} first.`,
      );
    }
    // Anybody's commits may decide what is in the worktree, and so name any file.
    if (scope === 'command' || isInWorktree(file)) continue;
    if (scope === 'system') addFile(file);
    if (value && NAMES_FILE.test(key)) addFile(value);
    if (scope === 'global' && isForCommands(key, value)) config.push(settingText({ key, value }));
  }
  if (!(await knowsEngineer(worktree, settings))) {
    config.push(...Object.entries(KELVO).map(([key, value]) => settingText({ key, value })));
  }
  return {
    config: [...config, ...PUSH_BREAKERS.map(settingText)].join(''),
    files: [...files],
    variables: settingVariables([
      ...FOR_COMMANDS,
      ...filtersForCommands(filtersIn(withoutPasswords(engineers).map(withHome))),
    ]),
  };
}

const isForCommands = (key: string, value: string | undefined) =>
  USED.test(key) && !INTERACTIVE.test(key) && !isSecret({ key, value });

/** Returns the name of a filter whose files git shows decrypted, and notes what it has shown. */
const decryptedInCache = (settings: readonly FoundSetting[]): string | undefined =>
  filtersIn(settings)
    .filter(isForStorage)
    .map(({ name }) => name)
    .find((name) =>
      /^(?:true|yes|on|1)$/i.test(valueOf(settings, `diff.${name}.cachetextconv`) ?? ''),
    );
