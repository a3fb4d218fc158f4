/** How a run's copy of the repository begins. */
import { type GitSetting, settingText } from '../git/gitSetting.ts';
import { filtersInSandbox, runSafeGit } from '../git/safeGit.ts';
import { PUSH_BREAKERS } from '../sandbox/commandVariables.ts';
import type { Checkout } from './checkout.ts';
import { moveTo, readState, type State } from './state.ts';

/** What the copy needs to know of the engineer's repository. */
export interface Original {
  /** The branch that is checked out in the worktree. Empty if there is none. */
  readonly branch: string;
  /** The folders with the objects that the copy borrows, the repository's own first. */
  readonly objects: readonly string[];
}

export async function readOriginal(worktree: Checkout): Promise<Original> {
  const [branch = '', ...objects] = (await worktree.run(READ_ORIGINAL)).trimEnd().split('\n');
  return { branch, objects };
}

const READ_ORIGINAL = `
git symbolic-ref -q --short HEAD || echo
git rev-parse --path-format=absolute --git-path objects
git count-objects -v | sed -n 's/^alternate: //p'
`;

/**
 * Makes the copy the same as the worktree, except for what git ignores on either side. It borrows the engineer's
 * commits, and has their branches and tags, but nothing else of their repository. `root` is the worktree's folder.
 */
export async function prepareCopy(
  copy: Checkout,
  worktree: Checkout,
  root: string,
  { branch, objects: [objects = ''] }: Original,
  theirs: State,
): Promise<void> {
  const [refs, settings] = await Promise.all([worktree.run(LIST_REFS), settingsForCopy(root)]);
  const format = theirs.id.length > 40 ? 'sha256' : 'sha1';
  const begin = (script: string) =>
    copy.run(script, { args: [format, objects], input: settings.map(settingText).join('') });
  const found = await begin(CONTINUE)
    .then(() => readState(copy))
    .catch(() => undefined);
  if (found === undefined) await begin(EMPTY + CONTINUE);
  await copy.run(SET_REFS, { input: refs });
  if (found === undefined) await copy.run(FILL, { args: [theirs.id, theirs.head ?? ''] });
  else await moveTo(copy, found, theirs);
  await copy.run(SET_BRANCH, { args: [branch, theirs.head ?? ''] });
}

const LIST_REFS =
  "git for-each-ref --format='%(objectname) %(refname)' refs/heads refs/tags refs/remotes";

/** A command can have removed permissions, and an earlier run can have been killed while it began. */
const EMPTY = `
find . -mindepth 1 -maxdepth 1 -exec chmod -R u+rwX {} +
find . -mindepth 1 -maxdepth 1 -exec rm -rf {} + || exit
git init -q --template= --object-format="$1" . || exit
mkdir -p .git/info
git config include.path kelvo-config || exit
`;

const CONTINUE = `
[ -d .git/objects/info ] && [ -d .git/info ] || exit 1
printf '%s\\n' "$2" > .git/objects/info/alternates || exit
cat > .git/kelvo-config
`;

/** What is checked out stays the same for now. */
const SET_REFS = `
head=$(git rev-parse -q --verify HEAD)
[ ! "$head" ] || git update-ref --no-deref HEAD "$head" || exit
rm -rf .git/refs/heads .git/refs/tags .git/refs/remotes .git/rebase-merge .git/rebase-apply .git/sequencer
mkdir -p .git/refs/heads .git/refs/tags
cat > .git/packed-refs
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
  /^(?:blame|branch|commit|core|diff|fetch|i18n|lfs|mailmap|merge|pull|rebase|remote|submodule|user)\./;
const OF_THE_CHECKOUT =
  /^core\.(?:bare|editor|fsmonitor|repositoryformatversion|sparse\w+|splitindex|sshcommand|untrackedcache|worktree)$/;
/** The login in an address. */
const LOGIN = /(?<=:\/\/)[^/\s]*@/g;

/** Returns the repository's own settings for the copy, without logins. */
async function settingsForCopy(root: string): Promise<GitSetting[]> {
  const list = await runSafeGit(root, ['config', '--list', '--show-scope', '-z']);
  const fields = list.split('\0');
  const settings: GitSetting[] = [];
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [key = '', ...lines] = (fields[at + 1] ?? '').split('\n');
    const isOwn = ['local', 'worktree'].includes(fields[at] ?? '');
    if (!isOwn || !USED.test(key) || OF_THE_CHECKOUT.test(key)) continue;
    const value = lines.length > 0 ? lines.join('\n').replaceAll(LOGIN, '') : undefined;
    settings.push({ key: key.replaceAll(LOGIN, ''), value });
  }
  return [
    ...settings,
    ...(await filtersInSandbox(root)),
    ...Object.entries(PUSH_BREAKERS).map(([name, value]) => ({ key: `push.${name}`, value })),
  ];
}
