/** How a run's copy of the repository begins. */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';

import { filtersForCommands, filtersIn } from '../git/filters.ts';
import { type FoundSetting, isOfRepository, isOn, valueOf } from '../git/foundSettings.ts';
import { commonFolder, gitFolder } from '../git/gitFolders.ts';
import { type GitSetting, settingText } from '../git/gitSetting.ts';
import { currentBranch } from '../git/refs.ts';
import { PUSH_BREAKERS } from '../sandbox/commandVariables.ts';
import { isSecret } from '../sandbox/gitSettings.ts';
import type { Checkout, EngineersCheckout } from './checkout.ts';
import { lookAt, traceOf } from './lookAt.ts';
import { moveTo } from './moveTo.ts';
import { readState, type State } from './state.ts';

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

export async function readOriginal({ root, run, settings }: EngineersCheckout): Promise<Original> {
  const [own, common] = await Promise.all([gitFolder(root), commonFolder(root)]);
  const objects = join(common, 'objects');
  const read = (...path: string[]) => readFile(join(...path), 'utf8').catch(() => '');
  const isSparse = isOn(settings, 'core.sparsecheckout');
  const borrows = existsSync(join(objects, 'info', 'alternates'));
  const [known, alternates, shallow, sparse, exclude, attributes] = await Promise.all([
    currentBranch(root),
    borrows ? run(LIST_ALTERNATES) : '',
    read(common, 'shallow'),
    isSparse ? read(own, 'info', 'sparse-checkout') : '',
    read(common, 'info', 'exclude'),
    read(common, 'info', 'attributes'),
  ]);
  // Before the first commit, only git itself says what the branch will be called.
  const branch = known ?? (await run('git symbolic-ref --short HEAD')).trimEnd();
  const storage = valueOf(settings, 'lfs.storage') || 'lfs';
  return {
    branch: branch === 'HEAD' ? '' : branch,
    largeFiles: resolve(
      common,
      storage.replace(/^~(?=\/)/, () => homedir()),
    ),
    objects: [objects, ...alternates.split('\n').filter(Boolean)],
    shallow,
    sparse,
    exclude,
    attributes,
  };
}

const LIST_ALTERNATES = "git count-objects -v | sed -n 's/^alternate: //p'";

/** Returns what commands have to be able to read outside the copy. */
export const lentFolders = ({ objects, largeFiles }: Original): string[] => [
  ...objects.flatMap((folder) => [folder, `${dirname(folder)}/lfs/objects`]),
  `${largeFiles}/objects`,
];

/** Returns the repositories that these belong to. Commands may read nothing else of them. */
export const lenders = ({ objects }: Original): string[] =>
  objects.map((folder) => dirname(folder).replace(/\/\.git$/, ''));

/** Creates a repository with branches in files, because Kelvo writes some itself. */
export const INIT = 'GIT_DEFAULT_REF_FORMAT=files git init -q --template=';

/**
 * A script that lets the copy borrow from the engineer's repository. Its arguments are `borrowed`, and
 * it removes them.
 */
export const BORROW = `
mkdir -p "$dir/objects/info" "$dir/info" "$dir/kelvo-lent/objects" || exit
# Large files are looked for next to borrowed objects, but may be anywhere.
ln -sfn "$2" "$dir/kelvo-lent/lfs" || exit
printf '%s\\n' "$1" "$dir/kelvo-lent/objects" > "$dir/objects/info/alternates" || exit
write_if_any() { if [ "$2" ]; then printf %s "$2" > "$1"; elif [ -e "$1" ]; then rm -f "$1"; fi; }
write_if_any "$dir/shallow" "$3"
write_if_any "$dir/info/sparse-checkout" "$4"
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
 * Makes the copy the same as the worktree, except for what git ignores on either side. The copy borrows
 * the engineer's commits, and has their branches and tags, but nothing else of their repository. Returns
 * what both contain, and the worktree's trace when it was read.
 */
export async function prepareCopy(
  copy: Checkout,
  worktree: EngineersCheckout,
  original: Original,
): Promise<{ state: State; trace: string }> {
  const settings = settingsForCopy(worktree.settings).map(settingText).join('');
  const format = valueOf(worktree.settings, 'extensions.objectformat') ?? 'sha1';
  const args = [...borrowed(original), settings, format];
  const readTheirs = async () => {
    const look = await lookAt(worktree);
    const trace = await traceOf(look, worktree.root);
    return { state: await readState(worktree, look), trace };
  };
  const [refs, theirs, found] = await Promise.all([
    worktree.run(LIST_REFS),
    readTheirs(),
    copy
      .run(CONTINUE, { args })
      .then(() => readState(copy))
      .catch(() => copy.run(BEGIN, { args }).then(() => undefined)),
  ]);
  const { state } = theirs;
  const all = withBranch(refs, original.branch, state.head);
  const head = original.branch ? `ref: refs/heads/${original.branch}` : (state.head ?? '');
  if (found === undefined) {
    await copy.run(FILL, { args: [all, head, state.id] });
  } else {
    await copy.run(SET_REFS, { args: [all, found.head ?? ''] });
    await moveTo(copy, found, state);
    await copy.run(SET_HEAD, { args: [head] });
  }
  return theirs;
}

const LIST_REFS =
  "git for-each-ref --format='%(objectname) %(refname)' refs/heads refs/tags refs/remotes";

/** The engineer may have committed after their branches were listed. */
function withBranch(refs: string, branch: string, head: string | undefined): string {
  if (branch === '' || head === undefined) return refs;
  const end = ` refs/heads/${branch}`;
  const others = refs.split('\n').filter((line) => line && !line.endsWith(end));
  return [...others, `${head}${end}`, ''].join('\n');
}

/** Fails if a command has made the repository, or if other files have to be checked out. */
const CONTINUE = `
[ -f "$dir/kelvo-config" ] && [ -d "$dir/objects" ] || exit
if [ -f "$dir/info/sparse-checkout" ]; then
  printf %s "$4" | cmp -s - "$dir/info/sparse-checkout"
else
  [ ! "$4" ]
fi || exit
${BORROW}
printf %s "$1" > "$dir/kelvo-config"
`;

/** A command can have removed permissions, and an earlier run can have been killed while it began. */
const BEGIN = `
if [ "$(ls -A)" ]; then
  find . -mindepth 1 -maxdepth 1 -exec chmod -R u+rwX {} +
  find . -mindepth 1 -maxdepth 1 -exec rm -rf {} + || exit
fi
[ ! -e "$dir" ] || rm -rf "$dir" || exit
${BORROW}
${INIT} --object-format="$2" . || exit
[ -e .git ] || printf 'gitdir: %s\\n' "$dir" > .git || exit
printf '[include]\\n\\tpath = kelvo-config\\n' >> "$dir/config" || exit
printf %s "$1" > "$dir/kelvo-config"
`;

const FILL = `
printf %s "$1" > "$dir/packed-refs" && printf '%s\\n' "$2" > "$dir/HEAD" || exit
git read-tree -m -u "$3"
`;

/** What is checked out stays the same for now. */
const SET_REFS = `
[ ! "$2" ] || printf '%s\\n' "$2" > "$dir/HEAD" || exit
cd "$dir" && rm -rf refs/heads refs/tags refs/remotes rebase-merge rebase-apply sequencer || exit
printf %s "$1" > packed-refs
`;

const SET_HEAD = `printf '%s\\n' "$1" > "$dir/HEAD"`;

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
  // Without its key, a filter leaves files as they are stored.
  const withoutKeys = all.map((each) => (isSecret(each) ? { ...each, value: 'false' } : each));
  return [
    ...own.filter((setting) => !isSecret(setting)),
    ...filtersForCommands(filtersIn(withoutKeys)),
    // Most of what is stored there is read once, and then goes into a pack.
    { key: 'core.loosecompression', value: '0' },
    ...Object.entries(PUSH_BREAKERS).map(([name, value]) => ({ key: `push.${name}`, value })),
  ];
}
