/** How a run's copy of the repository begins. */
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';

import { filtersForCommands, filtersIn } from '../git/filters.ts';
import { type FoundSetting, isOfRepository, isOn, valueOf } from '../git/foundSettings.ts';
import { commonFolder, gitFolder } from '../git/gitFolders.ts';
import { type GitSetting, settingText } from '../git/gitSetting.ts';
import { PUSH_BREAKERS } from '../sandbox/commandVariables.ts';
import { isSecret } from '../sandbox/gitSettings.ts';
import type { Checkout, EngineersCheckout } from './checkout.ts';
import { moveTo, readState, type State } from './state.ts';

/** What the copy needs to know of the engineer's repository. */
export interface Original {
  /** The branch that is checked out in the worktree. Empty if there is none. */
  readonly branch: string;
  /** The folders with the objects that the copy borrows, the repository's own first. */
  readonly objects: readonly string[];
  /** The folder in which the program for large files keeps them. */
  readonly largeFiles: string;
  /** Where the history ends if the repository has only a part of it, as git notes it. */
  readonly shallow: string;
  /** Which files are checked out if not all are, as git notes it. */
  readonly sparse: string;
  /** What only this repository ignores, and how it treats some files. */
  readonly exclude: string;
  readonly attributes: string;
}

/** `root` is the worktree's folder. */
export async function readOriginal(
  root: string,
  { run, settings }: EngineersCheckout,
): Promise<Original> {
  const [own, common] = await Promise.all([gitFolder(root), commonFolder(root)]);
  const objects = join(common, 'objects');
  const read = (...path: string[]) => readFile(join(...path), 'utf8').catch(() => '');
  const isSparse = isOn(settings, 'core.sparsecheckout');
  const [found, shallow, sparse, exclude, attributes] = await Promise.all([
    run(FIND_BRANCH, { args: [objects] }),
    read(common, 'shallow'),
    isSparse ? read(own, 'info', 'sparse-checkout') : '',
    read(common, 'info', 'exclude'),
    read(common, 'info', 'attributes'),
  ]);
  const [branch = '', ...alternates] = found.trimEnd().split('\n');
  const storage = valueOf(settings, 'lfs.storage') || 'lfs';
  return {
    branch,
    largeFiles: resolve(
      common,
      storage.replace(/^~(?=\/)/, () => homedir()),
    ),
    objects: [objects, ...alternates],
    shallow,
    sparse,
    exclude,
    attributes,
  };
}

/** Prints the branch, and then the folders from which the repository itself borrows objects. */
const FIND_BRANCH = `
git symbolic-ref -q --short HEAD || echo
[ ! -f "$1/info/alternates" ] || git count-objects -v | sed -n 's/^alternate: //p'
`;

/** Returns what commands have to be able to read outside the copy. */
export const lentFolders = ({ objects, largeFiles }: Original): string[] => [
  ...objects.flatMap((folder) => [folder, `${dirname(folder)}/lfs/objects`]),
  `${largeFiles}/objects`,
];

/** Returns the repositories that these belong to. Commands may read nothing else of them. */
export const lenders = ({ objects }: Original): string[] =>
  objects.map((folder) => dirname(folder).replace(/\/\.git$/, ''));

/** A script that lets the copy borrow from the engineer's repository. Its arguments are `borrowed`. */
export const BORROW = `
mkdir -p "$dir/objects/info" "$dir/info" "$dir/kelvo-lent/objects" || exit
# Large files are looked for next to borrowed objects, but may be anywhere.
ln -sfn "$2" "$dir/kelvo-lent/lfs" || exit
printf '%s\\n' "$1" "$dir/kelvo-lent/objects" > "$dir/objects/info/alternates" || exit
if [ "$3" ]; then printf %s "$3" > "$dir/shallow"; else rm -f "$dir/shallow"; fi
if [ "$4" ]; then printf %s "$4" > "$dir/info/sparse-checkout"; else rm -f "$dir/info/sparse-checkout"; fi
printf %s "$5" > "$dir/info/exclude" || exit
printf %s "$6" > "$dir/info/attributes" || exit
shift 6
`;

export const borrowed = ({ objects: [own = ''], largeFiles, ...files }: Original) => [
  own,
  largeFiles,
  files.shallow,
  files.sparse,
  files.exclude,
  files.attributes,
];

/**
 * Makes the copy the same as the worktree, except for what git ignores on either side. It borrows the
 * engineer's commits, and has their branches and tags, but nothing else of their repository.
 */
export async function prepareCopy(
  copy: Checkout,
  worktree: EngineersCheckout,
  original: Original,
  theirs: State,
): Promise<void> {
  const refs = await worktree.run(LIST_REFS);
  const settings = settingsForCopy(worktree.settings);
  const format = theirs.id.length > 40 ? 'sha256' : 'sha1';
  const begin = (script: string) =>
    copy.run(script, {
      args: [...borrowed(original), format],
      input: settings.map(settingText).join(''),
    });
  const found = await begin(MAY_CONTINUE + CONTINUE)
    .then(() => readState(copy))
    .catch(() => undefined);
  if (found === undefined) await begin(EMPTY + CONTINUE);
  await copy.run(SET_REFS, { input: refs });
  if (found === undefined) await copy.run(FILL, { args: [theirs.id, theirs.head ?? ''] });
  else await moveTo(copy, found, theirs);
  await copy.run(SET_BRANCH, { args: [original.branch, theirs.head ?? ''] });
}

const LIST_REFS =
  "git for-each-ref --format='%(objectname) %(refname)' refs/heads refs/tags refs/remotes";

/** A command can have removed permissions, and an earlier run can have been killed while it began. */
const EMPTY = `
find . -mindepth 1 -maxdepth 1 -exec chmod -R u+rwX {} +
find . -mindepth 1 -maxdepth 1 -exec rm -rf {} + || exit
rm -rf "$dir" && mkdir -p "$dir" || exit
git init -q --template= --object-format="$7" . || exit
[ -e .git ] || printf 'gitdir: %s\\n' "$dir" > .git || exit
git config include.path kelvo-config || exit
`;

/** Fails if a command has made the repository, or if other files have to be checked out. */
const MAY_CONTINUE = `
[ -f "$dir/kelvo-config" ] || exit
[ "$(cat "$dir/info/sparse-checkout" 2> /dev/null; echo .)" = "$4." ] || exit
`;

const CONTINUE = `
[ -d "$dir/objects" ] || exit
${BORROW}
cat > "$dir/kelvo-config"
`;

/** What is checked out stays the same for now. */
const SET_REFS = `
head=$(git rev-parse -q --verify HEAD)
[ ! "$head" ] || git update-ref --no-deref HEAD "$head" || exit
for each in refs/heads refs/tags refs/remotes rebase-merge rebase-apply sequencer; do
  rm -rf "$dir/$each"
done
mkdir -p "$dir/refs/heads" "$dir/refs/tags"
cat > "$dir/packed-refs"
`;

const FILL = `
[ ! "$2" ] || git update-ref --no-deref HEAD "$2" || exit
git read-tree -m -u "$1"
`;

const SET_BRANCH = `
[ ! "$1" ] || [ ! "$2" ] || git update-ref "refs/heads/$1" "$2" || exit
[ ! "$1" ] || git symbolic-ref HEAD "refs/heads/$1"
`;

/** What commits, files and fetches depend on. The rest is about the engineer's own checkout. */
const USED =
  /^(?:blame|branch|commit|core|diff|fetch|filter|i18n|lfs|mailmap|merge|pull|rebase|remote|submodule|user)\./;
const OF_THE_CHECKOUT =
  /^(?:lfs\.storage|core\.(?:bare|editor|fsmonitor|repositoryformatversion|splitindex|sshcommand|untrackedcache|worktree))$/;
/** The login in an address. */
const LOGIN = /(?<=:\/\/)[^/\s]*@/g;

/** Returns the repository's own settings for the copy, without logins. */
function settingsForCopy(all: readonly FoundSetting[]): GitSetting[] {
  const own = all
    .filter(
      (each) => isOfRepository(each) && USED.test(each.key) && !OF_THE_CHECKOUT.test(each.key),
    )
    .map(({ key, value }) => ({
      key: key.replaceAll(LOGIN, ''),
      value: value?.replaceAll(LOGIN, ''),
    }));
  return [
    ...own.filter((setting) => !isSecret(setting)),
    ...filtersForCommands(filtersIn(all)),
    ...Object.entries(PUSH_BREAKERS).map(([name, value]) => ({ key: `push.${name}`, value })),
  ];
}
