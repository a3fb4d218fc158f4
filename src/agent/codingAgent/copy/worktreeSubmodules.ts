/**
 * The submodules of a session's worktree. Each is a clone of the engineer's own copy of it, where git
 * would create it too, so git works there as in any checkout. Its commits go back into that copy, since
 * a clone ends with its worktree.
 */
import { existsSync } from 'node:fs';
import { cp, mkdir, readdir, readFile, realpath, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve } from 'node:path';

import { isWithin } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { errorText } from '../../../shared/errors.ts';
import { commonFolder, gitFolder } from '../git/gitFolders.ts';
import { settingText } from '../git/gitSetting.ts';
import { WITHOUT_LFS_FILES, writeLfsFiles } from '../git/lfs.ts';
import { headCommit } from '../git/refs.ts';
import { runSafeGit } from '../git/safeGit.ts';
import { findTips, keepTip, runName } from './branches.ts';
import { type Checkout, engineersCheckout, type Submodule } from './checkout.ts';

/** Returns the submodules that are checked out, each before those inside it. */
export async function findSubmodules(root: string, worktree: Checkout): Promise<Submodule[]> {
  async function look(path: string, repository: string): Promise<Submodule[]> {
    const found = (await listSubmodules(worktree, join(root, path))).map(async (listed) => {
      const inside = join(path, listed.path);
      const own = join(repository, 'modules', listed.name);
      if (!(await leadsTo(join(root, inside), join(gitDir, own)))) return [];
      return [{ path: inside, repository: own }, ...(await look(inside, own))];
    });
    return (await Promise.all(found)).flat();
  }
  if (!existsSync(join(root, '.gitmodules'))) return [];
  const gitDir = await gitFolder(root);
  return await look('', '');
}

/**
 * Returns whether this repository is checked out in the folder. Any other one there is none of the
 * agent's business. If the engineer has moved everything, `git worktree repair` leaves out the
 * submodules, and then git fails in the whole worktree.
 */
async function leadsTo(root: string, repository: string): Promise<boolean> {
  const pointer = join(root, '.git');
  if (!(await isInPlace(pointer)) || !existsSync(join(repository, 'HEAD'))) return false;
  const text = await readFile(pointer, 'utf8').catch(() => '');
  const place = resolve(root, /^gitdir: (.+)\n?$/s.exec(text)?.[1] ?? '.git');
  if (existsSync(place)) return (await realpath(place)) === repository;
  await pointTo(root, repository);
  return true;
}

const pointTo = (root: string, repository: string): Promise<void> =>
  writeFile(join(root, '.git'), `gitdir: ${relative(root, repository)}\n`);

/**
 * Fills those submodules of a new worktree that the engineer has in their own checkout, without a
 * network. Returns what they have to know about any that stay empty.
 */
export async function addSubmodules(checkout: string, root: string): Promise<string[]> {
  if (!existsSync(join(root, '.gitmodules'))) return [];
  const branch = runName(basename(root));
  const notes: string[] = [];

  async function addBelow(worktree: Checkout, theirs: string, folder: string): Promise<void> {
    const listed = await listSubmodules(worktree, folder);
    if (listed.length === 0) return;
    const own = await gitFolder(folder);
    const known = await initialised(repositoryNear(worktree, own));
    const modules = join(own, 'modules');
    for (const { name, path, commit } of listed) {
      const [from, to] = [join(theirs, path), join(folder, path)];
      if (!known.has(name) || !(await isInPlace(from)) || !existsSync(join(from, '.git'))) continue;
      try {
        const gitDir = join(modules, name);
        const hasRoom = (await isEmptyFolder(to)) && isFree(modules, gitDir);
        if (!hasRoom) throw new Error('Something else is in its place.');
        if (!(await isTheirs(worktree, theirs, { name, path }))) {
          throw new Error('Another repository is in its place in your own checkout.');
        }
        await clone(worktree, from, to, gitDir, { branch, commit });
      } catch (error) {
        notes.push(`The submodule ${relative(place, to)} is empty. ${errorText(error)}`);
        continue;
      }
      await addBelow(worktree, from, to);
    }
  }

  const place = await realpath(root);
  try {
    await addBelow(await engineersCheckout(place), await realpath(checkout), place);
  } catch (error) {
    notes.push(`Some submodules may be empty. ${errorText(error)}`);
  }
  return notes;
}

/**
 * Returns whether the engineer's own checkout has this submodule there. Anybody's commits may name the
 * folder of any other repository.
 */
async function isTheirs(
  worktree: Checkout,
  theirs: string,
  { name, path }: Pick<Listed, 'name' | 'path'>,
): Promise<boolean> {
  const [outer, inner] = await Promise.all([theirs, join(theirs, path)].map(gitFolder));
  if (inner === join(outer ?? '', 'modules', name)) return true;
  // Some have their repository inside.
  const listed = await listSubmodules(worktree, theirs);
  return listed.some((each) => each.name === name && each.path === path);
}

/** Returns another repository of the engineer's. Its scripts run in the worktree's shell. */
const repositoryNear = (worktree: Checkout, dir: string, root = dir): Checkout => ({
  ...worktree,
  run: (script, { args = [], ...options } = {}) =>
    worktree.run(`cd "$1" && dir=$2 && export GIT_DIR="$2" && shift 2 && {\n${script}\n}`, {
      ...options,
      args: [root, dir, ...args],
    }),
});

interface Listed {
  readonly name: string;
  readonly path: string;
  readonly commit: string;
}

/** Returns the submodules that the files in this checkout name. */
async function listSubmodules(worktree: Checkout, root: string): Promise<Listed[]> {
  if (!existsSync(join(root, '.gitmodules'))) return [];
  const { run } = repositoryNear(worktree, await gitFolder(root), root);
  const names = new Map<string, string>();
  for (const setting of (await run(LIST_PATHS)).split('\0')) {
    const [, name, path] = /^submodule\.([^]+)\.path\n([^]+)$/.exec(setting) ?? [];
    // Git refuses such names too, since they lead elsewhere.
    if (name && path && !/(^|[\\/])\.{0,2}([\\/]|$)/.test(name)) names.set(path, name);
  }
  if (names.size === 0) return [];
  const paths = Array.from(names.keys(), (path) => `:(literal)${path}`);
  const entries = await run('git ls-files -s -z -- "$@"', { args: paths });
  return entries.split('\0').flatMap((entry) => {
    const [, commit, path = ''] = /^160000 (\S+) 0\t([^]+)$/.exec(entry) ?? [];
    const name = names.get(path);
    return commit && name ? [{ name, path, commit }] : [];
  });
}

const LIST_PATHS = String.raw`
git config --file .gitmodules -z --get-regexp '^submodule\..*\.path$' || true
`;

/** Returns the names of the submodules that the engineer has initialised, in whichever checkout. */
async function initialised({ run }: Checkout): Promise<ReadonlySet<string>> {
  const settings = (await run(LIST_INITIALISED)).split('\0');
  return new Set(settings.map((key) => /^submodule\.([^]+)\.\w+$/.exec(key)?.[1] ?? ''));
}

const LIST_INITIALISED = String.raw`
git config --name-only -z --get-regexp '^submodule\..*\.(url|active)$' || true
`;

/** What filters, hooks and large files need besides the settings. */
const OWN_FILES = ['hooks', 'info', 'git-crypt'];

/** Names the engineer's own copy in the settings of a clone. */
const ORIGINAL = 'kelvo.original';

interface StartingPoint {
  readonly branch: string;
  readonly commit: string;
}

/** Fills the folder `to`, which git has created, from the engineer's own checkout in `from`. */
async function clone(
  worktree: Checkout,
  from: string,
  to: string,
  gitDir: string,
  at: StartingPoint,
): Promise<void> {
  const original = await commonFolder(from);
  const find = { args: [`${at.commit}^{commit}`] };
  await repositoryNear(worktree, original)
    .run('git cat-file -e "$1"', find)
    .catch(() => {
      throw new Error(
        `Its commit ${at.commit.slice(0, 10)} isn't on this computer yet: "git submodule update --init" in the worktree fetches it.`,
      );
    });
  try {
    await mkdir(dirname(gitDir), { recursive: true });
    // With all branches and tags. The files are shared on the disk.
    const places = { args: [original, gitDir] };
    await worktree.run('git clone -q --mirror --template= "$1" "$2"', places);
    for (const name of OWN_FILES) {
      const source = join(original, name);
      if (existsSync(source)) await cp(source, join(gitDir, name), { recursive: true });
    }
    const settings = join(gitDir, 'config');
    await writeFile(settings, [
      settingText({ key: 'lfs.storage', value: join(original, 'lfs') }),
      await readFile(join(original, 'config')),
      settingText({ key: 'core.bare', value: 'false' }),
      settingText({ key: ORIGINAL, value: original }),
    ]);
    await worktree.run(UNSET_FOLDER, { args: [settings] });
    await pointTo(to, gitDir);
    // Without a branch, the next `git submodule update` would leave the agent's commits behind.
    const checkOut = ['checkout', '-q', '-f', '--no-track', '-B', at.branch, at.commit];
    await runSafeGit(to, [...WITHOUT_LFS_FILES, ...checkOut]);
    await writeLfsFiles(to);
  } catch (error) {
    await Promise.all([gitDir, to].map((folder) => rm(folder, { recursive: true, force: true })));
    await mkdir(to);
    throw error;
  }
}

/** The folder's own file leads to the repository. */
const UNSET_FOLDER = 'git config --file "$1" --unset-all core.worktree || true';

const isEmptyFolder = async (path: string) =>
  (await isInPlace(path)) && (await readdir(path).catch(() => ['?'])).length === 0;

/** Returns whether nothing is there, and no other submodule's repository around it. */
function isFree(modules: string, gitDir: string): boolean {
  if (existsSync(gitDir)) return false;
  for (let folder = dirname(gitDir); isWithin(modules, folder); folder = dirname(folder)) {
    if (existsSync(join(folder, 'config'))) return false;
  }
  return true;
}

/**
 * Passes the commits of the worktree's submodules on to the engineer's own copies, on branches named
 * after the session. Returns the repositories whose commits stay there, and where the engineer's first
 * checkout would have them.
 */
export async function passOnCommits(
  root: string,
  worktree: Checkout,
): Promise<Map<string, string>> {
  const [own, common] = await Promise.all([gitFolder(root), commonFolder(root)]);
  const left = new Map<string, string>();
  // In a new project, nothing is linked to another checkout.
  if (own === common) return left;
  // Also those whose folder is gone.
  for (const repository of await repositoriesIn(join(own, 'modules'))) {
    const from = repositoryNear(worktree, repository);
    const known = await from.run(`git config ${ORIGINAL} || true`);
    const usual = join(common, relative(own, repository));
    // The engineer may have moved everything.
    const original = [known.trimEnd(), usual].find((place) => place !== '' && existsSync(place));
    if (original === undefined) {
      left.set(repository, usual);
      continue;
    }
    try {
      await passOn(from, repositoryNear(worktree, original), repository, runName(basename(root)));
    } catch (error) {
      console.warn('[coding-agent] a submodule keeps its commits:', errorText(error));
      left.set(repository, `${usual}.${basename(root)}-${Date.now()}`);
    }
  }
  return left;
}

async function repositoriesIn(folder: string): Promise<string[]> {
  const isRepository = existsSync(join(folder, 'HEAD'));
  const inside = isRepository ? join(folder, 'modules') : folder;
  const entries = await readdir(inside, { withFileTypes: true }).catch(() => []);
  const folders = entries.filter((entry) => entry.isDirectory());
  const found = await Promise.all(folders.map(({ name }) => repositoriesIn(join(inside, name))));
  return [...(isRepository ? [folder] : []), ...found.flat()];
}

async function passOn(
  from: Checkout,
  to: Checkout,
  repository: string,
  name: string,
): Promise<void> {
  const head = (await headCommit(repository)) ?? '';
  const tips = [{ ref: `refs/heads/${name}`, commit: head }, ...(await findTips(from, to, head))];
  for (const tip of tips) {
    if (tip.commit === '') continue;
    await to.run(FETCH, { args: [repository, tip.commit] });
    await keepTip(to, name, '', tip);
  }
}

const FETCH = `
git cat-file -e "$2" 2> /dev/null || git fetch -q --no-tags --no-write-fetch-head "$1" "$2"
`;

/**
 * Has to be called before the worktree is deleted, because its submodules go with it. Keeps the whole
 * repository of any that the engineer has nowhere else.
 */
export async function rescueSubmodules(root: string): Promise<void> {
  // Git may not know the worktree any more, or the repository itself is gone.
  const own = await gitFolder(root).catch(() => undefined);
  if (own === undefined || !existsSync(join(own, 'modules'))) return;
  for (const [repository, place] of await passOnCommits(root, await engineersCheckout(root))) {
    // It may have moved with the one around it.
    if (!existsSync(repository)) continue;
    await mkdir(dirname(place), { recursive: true });
    await rename(repository, place);
  }
}

/** Returns whether the path contains no links, which could lead anywhere. */
const isInPlace = async (path: string) => (await realpath(path).catch(() => undefined)) === path;
