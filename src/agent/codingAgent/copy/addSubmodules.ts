/*
 * Gives submodules in a new worktree repositories of their own that borrow objects from the
 * engineer's copies. A walk goes down both checkouts in step: it lists the submodules at one
 * level, finds the engineer's repository for each, fills the empty folder, and then repeats this
 * inside it. A problem with one submodule becomes a note and skips what is nested in it, while its
 * siblings carry on. Filling either completes or puts the empty folder back, which relies on the
 * checks made before it.
 */
import { existsSync } from 'node:fs';
import { mkdir, readdir, realpath, rm, writeFile } from 'node:fs/promises';
import { dirname, join, relative, resolve } from 'node:path';

import { isWithin } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { errorText } from '../../../shared/errors.ts';
import { settingText } from '../git/gitSetting.ts';
import { WITHOUT_LARGE_FILES, writeLargeFiles } from '../git/largeFiles.ts';
import { filtersInSandbox, runSafeGit } from '../git/safeGit.ts';
import { createBorrower } from './borrower.ts';
import { gitOf, keepLargeFiles, readEngineersRefs } from './fetchCommits.ts';
import { type Checkout, findCheckout, readGitDir } from './gitFolders.ts';
import { readSettings } from './nestedRepositories.ts';
import {
  checkoutFile,
  isInPlace,
  missingCommits,
  modulesOf,
  pointTo,
  sessionBranch,
} from './submodules.ts';

/**
 * Fills those submodules of a new worktree that the engineer has in their own checkout, without a network.
 * Returns what they have to know about any that stay empty.
 */
export async function addSubmodules(checkout: string, worktree: string): Promise<string[]> {
  const branch = sessionBranch(worktree);
  const notes: string[] = [];

  // `theirs` and `root` are the same level in the engineer's checkout and in the worktree.
  // `modules` is where this level's repositories go: `libs` gets `modules/libs`, and a submodule
  // `x` inside it gets `modules/libs.modules/x`.
  async function addBelow(theirs: string, root: string, modules: string): Promise<void> {
    for (const { name, path, commit } of await listSubmodules(root, theirs)) {
      const [from, to, gitDir] = [join(theirs, path), join(root, path), join(modules, name)];
      const own = await ownRepository(from);
      // Skipped without a note, together with whatever is nested in it.
      if (own === undefined) continue;
      try {
        // Has to come before `fill`, which deletes both folders when it fails. Thanks to this
        // check, it deletes nothing that was there before.
        if (!(await isEmptyFolder(to)) || !isFree(modules, gitDir)) {
          throw new Error('Something else is in its place.');
        }
        const missing = await missingCommits(from, own.common, [commit]);
        if (missing.length > 0) throw new Error(notFetched(commit));
        await fill(to, gitDir, own, branch, commit);
      } catch (error) {
        notes.push(`The submodule ${relative(worktree, to)} is empty. ${errorText(error)}`);
        continue;
      }
      // Not inside the repository, where commands may write.
      await addBelow(from, to, `${gitDir}.modules`);
    }
  }

  try {
    const gitDir = await readGitDir(worktree);
    if (gitDir === undefined) return [];
    const modules = modulesOf(await realpath(gitDir));
    await addBelow(await realpath(checkout), await realpath(worktree), modules);
  } catch (error) {
    // Reached when listing or finding repositories fails, at any depth. That ends the whole walk,
    // but submodules already filled stay, and so do the earlier notes.
    notes.push(`Some submodules may be empty. ${errorText(error)}`);
  }
  return notes;
}

const notFetched = (commit: string) =>
  `Its commit ${commit.slice(0, 10)} isn't on this computer yet: "git submodule update --init" in the worktree fetches it.`;

interface Listed {
  readonly name: string;
  readonly path: string;
  /**
   * Taken from the worktree's index, so the engineer's copy may have another one checked out.
   */
  readonly commit: string;
}

/** Returns the submodules in the worktree's commit that the engineer has initialised in their checkout. */
async function listSubmodules(root: string, checkout: string): Promise<Listed[]> {
  if (!existsSync(join(root, '.gitmodules'))) return [];
  const list = ['config', '--blob', 'HEAD:.gitmodules', '-z', '--get-regexp', PATH_KEYS];
  const names = new Map<string, string>();
  for (const setting of (await runSafeGit(root, list).catch(() => '')).split('\0')) {
    // With `-z`, a line break separates key and value. The name may contain dots:
    // `submodule.a.b.path` gives `a.b`.
    const [, name, path] = /^submodule\.([^]+)\.path\n([^]+)$/.exec(setting) ?? [];
    // Git refuses such names too, since they lead elsewhere.
    if (name && path && !/(^|[\\/])\.{0,2}([\\/]|$)/.test(name)) names.set(path, name);
  }
  if (names.size === 0) return [];
  // Any other repository there is none of the agent's business.
  const keys = ['config', '--name-only', '-z', '--get-regexp', INITIALISED];
  // Git fails when no key matches. The empty text then yields no known name, so nothing is listed.
  const settings = (await runSafeGit(checkout, keys).catch(() => '')).split('\0');
  const known = settings.map((key) => /^submodule\.([^]+)\.\w+$/.exec(key)?.[1]);
  const paths = Array.from(names.keys(), (path) => `:(literal)${path}`);
  // `:(literal)` keeps characters such as `*` in a path from matching other entries.
  const entries = await runSafeGit(root, ['ls-files', '-s', '-z', '--', ...paths]);
  return entries.split('\0').flatMap((entry) => {
    // Mode 160000 marks a submodule, and stage 0 an entry without a merge conflict.
    const [, commit, path = ''] = /^160000 (\S+) 0\t([^]+)$/.exec(entry) ?? [];
    const name = names.get(path);
    return commit && name && known.includes(name) ? [{ name, path, commit }] : [];
  });
}

const PATH_KEYS = String.raw`^submodule\..*\.path$`;
const INITIALISED = String.raw`^submodule\..*\.(url|active)$`;

interface OwnRepository extends Checkout {
  readonly checkout: string;
}

/** Returns undefined if no repository is there. */
async function ownRepository(checkout: string): Promise<OwnRepository | undefined> {
  // Git also searches parent folders for a repository, so a folder without its own `.git` is ruled
  // out first.
  if (!(await isInPlace(checkout)) || !existsSync(join(checkout, '.git'))) return undefined;
  const found = await findCheckout(checkout);
  return found && { checkout, ...found };
}

/**
 * A folder that can't be read, or doesn't exist, counts as not empty.
 */
const isEmptyFolder = async (path: string) =>
  (await isInPlace(path)) && (await readdir(path).catch(() => ['?'])).length === 0;

/** Returns whether nothing is there, and no other submodule's repository around it. */
function isFree(modules: string, gitDir: string): boolean {
  if (existsSync(gitDir)) return false;
  // Names may contain slashes. If `libs` has a repository, `libs/a` would land inside it: the
  // first folder checked is `modules/libs`, whose `config` gives it away.
  for (let folder = dirname(gitDir); isWithin(modules, folder); folder = dirname(folder)) {
    if (existsSync(join(folder, 'config'))) return false;
  }
  return true;
}

async function fill(
  root: string,
  gitDir: string,
  own: OwnRepository,
  branch: string,
  commit: string,
): Promise<void> {
  // Read before anything is created, so a failure here leaves nothing to remove.
  const [refs, settings] = await Promise.all([
    readEngineersRefs(own.checkout, own.common),
    settingsFrom(own),
  ]);
  try {
    // The session's branch comes last, so it replaces a ref of the same name among the engineer's.
    const all = new Map([...refs, [branch, commit]]);
    await createBorrower(gitDir, own.common, all, settings);
    await writeFile(checkoutFile(gitDir), join(root, '.git'));
    // Without a branch, the next `git submodule update` would leave the agent's commits behind.
    await writeFile(join(gitDir, 'HEAD'), `ref: ${branch}\n`);
    await pointTo(gitDir, root);
    // Writes the files of the commit that `HEAD` leads to through the session's branch, so the
    // refs and `HEAD` have to be in place by now.
    await gitOf(root, gitDir)(...WITHOUT_LARGE_FILES, 'reset', '-q', '--hard');
    await writeLargeFiles(root);
    await keepLargeFiles(gitDir, own.common);
  } catch (error) {
    await Promise.all([gitDir, root].map((folder) => rm(folder, { recursive: true, force: true })));
    // Git expects an empty folder for a submodule that isn't checked out; a missing one would
    // count as a deletion.
    await mkdir(root);
    throw error;
  }
}

/** How the engineer's copy is stored, and which hooks it has. */
const OF_THE_COPY = /^(core\.(repositoryformatversion|bare|worktree|hookspath)|extensions\..*)$/;

async function settingsFrom({ checkout, gitDir, common }: OwnRepository): Promise<string[]> {
  const files = [join(common, 'config'), join(gitDir, 'config.worktree')];
  const settings = (await Promise.all(files.map(readSettings))).flatMap((own) => own ?? []);
  // The last one is Kelvo's own.
  const all = ['config', '--type=path', '-z', '--get-all', 'core.hooksPath'];
  // Each value ends with a NUL, so the split leaves an empty text at the end. `a\0b\0` gives `a`,
  // `b` and an empty text, and the third from the end is `a`, the last value before Kelvo's. With
  // a single value it is undefined, and the path that `createBorrower` writes stays in force.
  const hooks = (await runSafeGit(checkout, all)).split('\0').at(-3);
  return [
    ...settings.filter(({ key }) => !OF_THE_COPY.test(key)),
    // In the worktree, commands could change them.
    ...(hooks ? [{ key: 'core.hooksPath', value: resolve(checkout, hooks) }] : []),
    ...(await filtersInSandbox(checkout)),
  ].map(settingText);
}
