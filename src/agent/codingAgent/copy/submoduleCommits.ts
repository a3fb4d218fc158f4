/**
 * The submodules of a session's worktree are clones of the engineer's own, and end with it. So their
 * commits go back there, on branches named after the session.
 */
import { existsSync } from 'node:fs';
import { mkdir, readdir, rename } from 'node:fs/promises';
import { basename, dirname, join, relative } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { type Checkout, engineersCheckout } from '../checkout/checkout.ts';
import { gitFolder, sharedWith } from '../git/gitFolders.ts';
import { runSafeGit } from '../git/safeGit.ts';
import { ORIGINAL } from '../git/submodules.ts';
import { branchWord, keepOnBranch, runName } from './branches.ts';

interface Kept {
  readonly repository: string;
  /** Where the engineer's first checkout has this submodule's repository. */
  readonly usual: string;
}

/** Returns the repositories whose commits stay there, each before those inside it. */
export async function passOnCommits(root: string): Promise<Kept[]> {
  const own = await gitFolder(root);
  const common = await sharedWith(own);
  // In a new project, nothing is linked to another checkout.
  const repositories = own === common ? [] : await repositoriesIn(join(own, 'modules'));
  if (repositories.length === 0) return [];
  const kept: Kept[] = [];
  const worktree = await engineersCheckout(root);
  // Also those whose folder is gone.
  for (const repository of repositories) {
    const usual = join(common, relative(own, repository));
    const named = await runSafeGit(repository, ['config', ORIGINAL]).catch(() => '');
    // The engineer may have moved everything.
    const original = [named.trimEnd(), usual].find((place) => existsSync(join(place, 'HEAD')));
    try {
      if (original === undefined) throw new Error('The engineer has it nowhere else.');
      await passOn(worktree, repository, original, runName(basename(root)));
    } catch (error) {
      console.warn('[coding-agent] a submodule keeps its commits:', errorText(error));
      kept.push({ repository, usual });
    }
  }
  worktree.close();
  return kept;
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
  worktree: Checkout,
  repository: string,
  original: string,
  name: string,
): Promise<void> {
  const inOriginal: Checkout = {
    ...worktree,
    run: (script, { args = [] } = {}) =>
      worktree.run(`export GIT_DIR="$1"; shift\n${script}`, { args: [original, ...args] }),
  };
  for (const line of (await inOriginal.run(FETCH_NEW, { args: [repository] })).split('\n')) {
    const [, commit, own = ''] = /^(\S+) (.+)$/.exec(line) ?? [];
    if (!commit) continue;
    const isNamed = own === 'HEAD' || own === name || own.startsWith(`${name}.`);
    const branch = own === 'HEAD' ? name : isNamed ? own : `${name}.${branchWord(own)}`;
    await keepOnBranch(inOriginal, branch, commit);
  }
}

/**
 * Prints the commits that the original lacks, each with the name of what leads to it. Nobody looks through
 * more than 200, and a command can create any number.
 */
const FETCH_NEW = `
known=$(git for-each-ref --format='%(objectname)')
{
  GIT_DIR=$1 git log -1 --format='%H HEAD'
  GIT_DIR=$1 git for-each-ref --format='%(objectname) %(refname:lstrip=2)' refs/heads refs/tags
  GIT_DIR=$1 git log -g --format='%H stash' refs/stash -- 2> /dev/null
} | head -n 200 | while read -r commit name; do
  case $known in *"$commit"*) continue ;; esac
  git fetch -q --no-tags --no-write-fetch-head "$1" "$commit" < /dev/null || exit
  [ ! "$(git rev-list -n 1 "$commit" --not --branches --tags --remotes)" ] || echo "$commit $name"
done
`;

/**
 * Has to be called before the worktree is deleted, because its submodules go with it. Keeps the whole
 * repository of any that the engineer has nowhere else.
 */
export async function rescueSubmodules(root: string): Promise<void> {
  // Git may not know the worktree any more, or the repository itself is gone.
  if (!(await gitFolder(root).catch(() => undefined))) return;
  for (const { repository, usual } of await passOnCommits(root)) {
    // It may have moved with the one around it.
    if (!existsSync(repository)) continue;
    await mkdir(dirname(usual), { recursive: true });
    const free = existsSync(usual) ? `${usual}.${basename(root)}-${Date.now()}` : usual;
    await rename(repository, free);
  }
}
