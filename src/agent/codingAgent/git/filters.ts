/**
 * Git passes some files through programs, for example to store them with Git LFS or to encrypt secrets. These
 * filters start in the worktree, where a command can change what they run, such as `./tools/clean.sh` or `npx
 * prettier`. And in the sandbox, they may lack a program or a key. A file that has changed is never added
 * without its filter, because it may contain a secret, and none is ever decrypted.
 */
import { shellWord } from '../../../shared/shellWord.ts';
import { type FoundSetting, isOfRepository } from './foundSettings.ts';
import { type GitSetting, settingVariables } from './gitSetting.ts';

export interface Filter {
  readonly name: string;
  /** Whether the repository's own settings name it, and not only the engineer's or the system's. */
  isOfRepository: boolean;
  /** `clean` prepares a file for the repository, `smudge` for the worktree, and `process` does both. */
  readonly commands: Map<string, string>;
}

const FILTER_KEY = /^filter\.([^]+)\.(clean|smudge|process)$/;

/** Returns the filters that git would run. */
export function filtersIn(settings: readonly FoundSetting[]): Filter[] {
  const filters = new Map<string, Filter>();
  for (const setting of settings) {
    const [, name, kind = ''] = FILTER_KEY.exec(setting.key) ?? [];
    if (name === undefined) continue;
    const filter = filters.get(name) ?? { name, isOfRepository: false, commands: new Map() };
    filter.isOfRepository ||= isOfRepository(setting);
    filter.commands.set(kind, setting.value ?? '');
    filters.set(name, filter);
  }
  return [...filters.values()];
}

const LFS =
  /^(?:\/\S+\/)?git[- ]lfs (?:(?:clean|smudge)(?: --skip)?(?: --)? %f|filter-process(?: --skip)?)$/;

/** Git LFS may run anywhere, because it runs nothing from the worktree. */
export const isForLfs = ({ commands }: Filter) =>
  [...commands.values()].every((command) => LFS.test(command));

/** Returns whether git stores the files in another form than people use, for example encrypted. */
export const changesWorktree = (filter: Filter): boolean =>
  !isForLfs(filter) &&
  (Boolean(filter.commands.get('process')) ||
    !['', 'cat'].includes(filter.commands.get('smudge')?.trim() ?? ''));

/**
 * Git LFS takes files from the engineer's own store. If one isn't there, its pointer takes its place. The
 * worktree can name any other store, which git would open with the engineer's logins.
 */
const FROM_OWN_STORE: readonly GitSetting[] = [
  { key: 'lfs.url', value: 'none' },
  { key: 'lfs.skipDownloadErrors', value: 'true' },
];

/** Returns the settings for the git that commands use in the sandbox. */
export const filtersForCommands = (filters: readonly Filter[]): GitSetting[] => [
  { key: 'lfs.skipDownloadErrors', value: 'true' },
  ...guard(filters, (command) => command),
];

/**
 * Returns the settings for git outside the sandbox. The repository's own filters don't run, so files that
 * need one can't be added.
 */
export const filtersForKelvo = (filters: readonly Filter[]): GitSetting[] => [
  ...FROM_OWN_STORE,
  ...guard(filters, (command, { isOfRepository }) =>
    isOfRepository ? 'false' : awayFromWorktree(command),
  ),
];

/** From there, a filter finds no program and no module of the worktree. */
const awayFromWorktree = (command: string) =>
  `cd / && unset OLDPWD GIT_DIR GIT_WORK_TREE && ${command}`;

/** Returns the variables with which git writes all files as it stores them. Nothing may be added with them. */
export const withoutFilters = (filters: readonly Filter[]): Record<string, string> =>
  settingVariables(
    filters.flatMap(({ name }) => [
      ...['clean', 'smudge', 'process'].map((kind) => settingOf(name, kind, '')),
      settingOf(name, 'required', 'false'),
    ]),
  );

const settingOf = (filter: string, kind: string, value: string): GitSetting => ({
  key: `filter.${filter}.${kind}`,
  value,
});

/**
 * Returns settings with which git stops, and names the file, if one is added whose filter fails. It writes
 * files as they are stored. With a filter that has a `process`, it does neither.
 */
function guard(
  filters: readonly Filter[],
  commandFor: (command: string, filter: Filter) => string,
): GitSetting[] {
  const guarded = filters.filter((filter) => !isForLfs(filter));
  return [
    { key: 'alias.kelvo-filter', value: FILTER_SCRIPT },
    ...filters.map(({ name }) => settingOf(name, 'required', 'true')),
    ...guarded.flatMap((filter) => {
      const { name, commands } = filter;
      // Git then ignores the others, and stops without a name if this one fails.
      if (commands.has('process')) return [settingOf(name, 'process', '')];
      const clean = commandFor(commands.get('clean') || 'cat', filter);
      return [
        settingOf(name, 'clean', guardedCommand(name, clean)),
        settingOf(name, 'smudge', 'cat'),
        // Whatever shows the differences in an encrypted file needs the key too, and git stops if it
        // fails.
        { key: `diff.${name}.textconv`, value: 'git hash-object --no-filters' },
      ];
    }),
  ];
}

/** Git replaces `%f` with the file's path in quotes, which would end the quotes around the command. */
const guardedCommand = (name: string, command: string): string =>
  `git kelvo-filter %f ${shellWord(name)} ${shellWord(command.replaceAll('%f', '"$file"'))}`;

/**
 * A command for git that runs a filter. If that fails, a file can only be added as it is stored already. If
 * git knew the script by anything but a name, it would quote all of it in its messages.
 */
const FILTER_SCRIPT = `!filter() {
  file=$1
  export file
  kept=$(mktemp) && trap 'rm -f "$kept"' EXIT && cat > "$kept" || exit 1
  now=$(git hash-object --no-filters "$kept") && [ "$now" ] || exit 1
  stored=$(git ls-files -s -- ":(top,literal)$file" | cut -d ' ' -f 2; git rev-parse -q --verify "HEAD:$file")
  case $stored in *"$now"*) cat "$kept"; exit ;; esac
  (sh -c "$3") < "$kept" && exit
  echo "$file can't be added: its filter \\"$2\\" doesn't work here, and may be there to encrypt it. Undo the change, or add only other files." >&2
  exit 1
}
filter`;
