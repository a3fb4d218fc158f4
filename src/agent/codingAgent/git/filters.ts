/**
 * Git passes some files through programs, for example to store them with Git LFS or to encrypt secrets. These
 * filters start in the worktree, where a command can change what they run, such as `./tools/clean.sh` or `npx
 * prettier`. And in the sandbox, they may lack a program or a key. A file that has changed is never added
 * without its filter, because it may contain a secret.
 */
import { shellWord } from '../../../shared/shellWord.ts';
import { type FoundSetting, isOfRepository } from './foundSettings.ts';
import { type GitSetting, settingVariables } from './gitSetting.ts';

interface Filter {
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

/**
 * Git LFS takes files from the engineer's own store. If one isn't there, its pointer takes its place. The
 * worktree can name any other store, which git would open with the engineer's logins.
 */
const FROM_OWN_STORE: readonly GitSetting[] = [
  { key: 'lfs.url', value: 'none' },
  { key: 'lfs.skipDownloadErrors', value: 'true' },
];

/**
 * Returns the settings for git outside the sandbox. The repository's own filters don't run, so files are
 * read and written as they are stored.
 */
export const filtersForReading = (filters: readonly Filter[]): GitSetting[] => [
  ...FROM_OWN_STORE,
  ...filters.flatMap((filter) => [
    ...settingsOf(filter, (_, command) => (filter.isOfRepository ? '' : awayFromWorktree(command))),
    required(filter, false),
  ]),
];

/**
 * Returns the settings for moving files between the worktree and a run's copy. A run decides which of
 * its files have a filter. One that decrypts would show it everything that it can't read.
 */
export const filtersForMoving = (filters: readonly Filter[]): GitSetting[] =>
  filtersForReading(filters.map((filter) => ({ ...filter, isOfRepository: true })));

const SHOW_HASH = 'git hash-object --no-filters';

/** Returns the settings for the git that commands use in the sandbox. */
export const filtersForCommands = (filters: readonly Filter[]): GitSetting[] => [
  { key: 'lfs.skipDownloadErrors', value: 'true' },
  { key: 'alias.kelvo-filter', value: FILTER_SCRIPT },
  ...filters.flatMap((filter) => {
    const isGuarded = !filter.commands.has('process');
    const commands = isGuarded ? settingsOf(withBoth(filter), guarded) : [];
    return [
      ...commands,
      required(filter, true),
      // Whatever shows the differences in an encrypted file needs the key too, and git stops if it
      // fails.
      ...(commands.length > 0 ? [{ key: `diff.${filter.name}.textconv`, value: SHOW_HASH }] : []),
    ];
  }),
];

function settingsOf(
  filter: Filter,
  commandFor: (kind: string, command: string, filter: Filter) => string,
): GitSetting[] {
  if (isForLfs(filter)) return [];
  return Array.from(filter.commands, ([kind, command]) => ({
    key: `filter.${filter.name}.${kind}`,
    value: commandFor(kind, command, filter),
  }));
}

/** Most filters work in one direction only, but git stops if one that is required lacks the other. */
function withBoth(filter: Filter): Filter {
  if (isForLfs(filter)) return filter;
  const commandOf = (kind: string) => [kind, filter.commands.get(kind) || 'cat'] as const;
  return { ...filter, commands: new Map(['clean', 'smudge'].map(commandOf)) };
}

const required = ({ name }: Filter, isRequired: boolean): GitSetting => ({
  key: `filter.${name}.required`,
  value: String(isRequired),
});

/** From there, a filter finds no program and no module of the worktree. */
const awayFromWorktree = (command: string) =>
  `cd / && unset OLDPWD GIT_DIR GIT_WORK_TREE && ${command}`;

const GUARD = 'git kelvo-filter';

/** Git replaces `%f` with the file's path in quotes, which would end the quotes around the command. */
function guarded(kind: string, command: string, { name }: Filter): string {
  if (command.startsWith(GUARD)) return command;
  const words = [shellWord(name), shellWord(command.replaceAll('%f', '"$file"'))];
  return `${GUARD} ${kind} %f ${words.join(' ')}`;
}

/**
 * A command for git that runs a filter. If that fails, the file is written as it is stored, and can only
 * be added like that. If git knew the script by anything but a name, it would quote all of it in its
 * messages.
 */
const FILTER_SCRIPT = `!filter() {
  file=$2
  export file
  if [ "$1" = process ]; then
    sh -c "$4"
    exit
  fi
  kept=$(mktemp) && trap 'rm -f "$kept" "$kept.made"' EXIT && cat > "$kept" || exit 1
  if [ "$1" = smudge ]; then
    (sh -c "$4") < "$kept" > "$kept.made" 2> /dev/null && cat "$kept.made" || cat "$kept"
    exit
  fi
  now=$(git hash-object --no-filters "$kept") && [ "$now" ] || exit 1
  stored=$(git ls-files -s -- ":(top,literal)$file" | cut -d ' ' -f 2; git rev-parse -q --verify "HEAD:$file")
  case $stored in *"$now"*) cat "$kept"; exit ;; esac
  (sh -c "$4") < "$kept" && exit
  echo "$file can't be added: its filter \\"$3\\" doesn't work here, and may be there to encrypt it. Undo the change, or add only other files." >&2
  exit 1
}
filter`;

const filtersWith =
  (clean: string, required: string) =>
  (filters: readonly string[]): Record<string, string> =>
    settingVariables(
      filters.flatMap((name) =>
        Object.entries({ clean, smudge: '', process: '', required }).map(([kind, value]) => ({
          key: `filter.${name}.${kind}`,
          value,
        })),
      ),
    );

/** Returns the variables with which git leaves all files as they are. */
export const withoutFilters = filtersWith('', 'false');

/** Returns those with which git refuses to add files that need a filter, and runs none. */
export const closedFilters = filtersWith('false', 'true');
