/**
 * Git passes some files through programs, for example to store them with Git LFS or to encrypt secrets. These
 * filters start in the worktree, where a command can change what they run, such as `./tools/clean.sh` or `npx
 * prettier`. And in the sandbox, they may lack a program or a key. A file that has changed is never added
 * without its filter, because it may contain a secret, and none is ever decrypted.
 */
import { shellWord } from '../../../shared/shellWord.ts';
import { type FoundSetting, isOfRepository } from './foundSettings.ts';
import { type GitSetting, settingVariables } from './gitSetting.ts';
import { hasPassword } from './secretSettings.ts';

export interface Filter {
  readonly name: string;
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
    const filter = filters.get(name) ?? { name, commands: new Map<string, string>() };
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
export const isForStorage = (filter: Filter): boolean =>
  !isForLfs(filter) &&
  (Boolean(filter.commands.get('process')) ||
    !['', 'cat'].includes(filter.commands.get('smudge')?.trim() ?? ''));

/**
 * Returns the filters that can't work in commands. Git lets nothing take the place of one that stays open. And
 * commands could read a password, or would encrypt files without it.
 */
export const unusableFilters = (settings: readonly FoundSetting[]): Filter[] =>
  filtersIn(settings).filter(
    (filter) =>
      !isForLfs(filter) &&
      (Boolean(filter.commands.get('process')) ||
        [...filter.commands.values()].some(hasPassword) ||
        (isForStorage(filter) && settings.some((setting) => isPasswordOf(filter, setting)))),
  );

/** Some filters have their password in a setting of their own, such as `transcrypt.password`. */
function isPasswordOf({ name, commands }: Filter, setting: FoundSetting): boolean {
  const [, tool] = /^(.+)\.pass(?:phrase|wd|word)?$/.exec(setting.key) ?? [];
  if (tool === undefined) return false;
  const isNamed = tool.includes(name) || [...commands.values()].join().includes(tool);
  return isNamed || isOfRepository(setting);
}

/** Throws a message for the engineer if there is any. */
export function refuse([filter]: readonly Filter[]): void {
  if (!filter) return;
  throw new Error(
    `The agent can't work in this repository, because git's settings there have the filter "${filter.name}".`,
  );
}

/**
 * Git LFS takes files from the engineer's own store. If one isn't there, its pointer takes its place. The
 * worktree can name any other store, which git would open with the engineer's logins.
 */
const FROM_OWN_STORE: readonly GitSetting[] = [
  { key: 'lfs.url', value: 'none' },
  { key: 'lfs.skipDownloadErrors', value: 'true' },
];

/**
 * Returns the settings for git outside the sandbox, which reads and writes files as they are stored. Nothing may
 * be added with them.
 */
export const filtersForReading = (filters: readonly Filter[]): GitSetting[] => [
  ...FROM_OWN_STORE,
  ...without(filters.filter((filter) => !isForLfs(filter))),
  ...filters.filter(isForLfs).map(({ name }) => settingOf(name, 'required', 'false')),
];

/** Returns the variables with which git also leaves the files in Git LFS as they are stored. */
export const withoutFilters = (filters: readonly Filter[]): Record<string, string> =>
  settingVariables(without(filters));

const without = (filters: readonly Filter[]): GitSetting[] =>
  filters.flatMap(({ name }) => [
    ...['clean', 'smudge', 'process'].map((kind) => settingOf(name, kind, '')),
    settingOf(name, 'required', 'false'),
  ]);

const settingOf = (filter: string, kind: string, value: string): GitSetting => ({
  key: `filter.${filter}.${kind}`,
  value,
});

/**
 * Returns the settings of a worktree in which files stay as they are stored, whoever uses git there. What is new
 * goes through its filter.
 */
export const filtersForStorage = (filters: readonly Filter[]): GitSetting[] =>
  filters.flatMap((filter) => withClean(filter, cleanUnlessStored(filter)));

/** Git replaces `%f` with the file's path in quotes. */
const KEEP = `kept=$(mktemp) && trap 'rm -f "$kept"' EXIT && cat > "$kept" || exit 1; now=$(git hash-object --no-filters "$kept") &&`;

/**
 * Content that git already has there is left as it is. The same goes for any other that it has stored, such as an
 * older one, but only if the filters make the same of it again: it may have been stored by mistake.
 */
function cleanUnlessStored({ commands }: Filter): string {
  const [clean, smudge] = ['clean', 'smudge'].map((kind) => `(${commands.get(kind) || 'cat'})`);
  const isCurrent = `{ git ls-files -s -- ":(top,literal)"%f; git rev-parse -q --verify HEAD:%f; } | grep -q "$now"`;
  const isOlder = `git cat-file -e "$now" && ${smudge} < "$kept" | ${clean} | cmp -s - "$kept"`;
  return `${KEEP} { ${isCurrent} || { ${isOlder}; } 2> /dev/null; } && cat "$kept" || ${clean} < "$kept"`;
}

/**
 * Returns the settings for the git that commands use in the sandbox. It writes files as they are stored. If one is
 * added whose filter fails, git stops and names it.
 */
export function filtersForCommands(filters: readonly Filter[]): GitSetting[] {
  const others = filters.filter((filter) => !isForLfs(filter));
  return [
    { key: 'lfs.skipDownloadErrors', value: 'true' },
    ...filters.filter(isForLfs).map(({ name }) => settingOf(name, 'required', 'true')),
    { key: 'alias.kelvo-filter', value: FILTER_SCRIPT },
    ...others.flatMap((filter) => [
      ...withClean(filter, guardedCommand(filter)),
      // Whatever shows the differences in an encrypted file needs the key too, and git stops if it fails.
      { key: `diff.${filter.name}.textconv`, value: 'git hash-object --no-filters' },
    ]),
  ];
}

const withClean = ({ name, commands }: Filter, clean: string): GitSetting[] => [
  // Git then ignores the others, and refuses to read or write such a file.
  ...(commands.has('process') ? [settingOf(name, 'process', '')] : []),
  settingOf(name, 'clean', clean),
  settingOf(name, 'smudge', 'cat'),
  settingOf(name, 'required', 'true'),
];

/** The path's quotes would end those around the command. */
function guardedCommand({ name, commands }: Filter): string {
  const clean = commands.get('clean') || 'cat';
  return `git kelvo-filter %f ${shellWord(name)} ${shellWord(clean.replaceAll('%f', '"$file"'))}`;
}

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
  echo "$file can't be added: its filter \\"$2\\" doesn't work here, and may be there to encrypt it. Add only other files, or undo the change if it is yours." >&2
  exit 1
}
filter`;
