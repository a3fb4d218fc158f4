import { constants, existsSync } from 'node:fs';
import { cp, mkdir, readFile, realpath, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join, relative } from 'node:path';

import { isWithin } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { errorText } from '../../../shared/errors.ts';
import { commonFolder, gitFolder } from '../git/gitFolders.ts';
import { settingText } from '../git/gitSetting.ts';
import { checkFilters, fillCheckout } from '../git/newCheckout.ts';
import { runSafeGit } from '../git/safeGit.ts';
import { isInPlace, listSubmodules, pointTo } from '../git/submodules.ts';
import type { CodingSubmodule } from '../record/codingSession.ts';
import { mayBeMadeByCommands } from '../sandbox/commandsMark.ts';

interface AddedSubmodules {
  readonly submodules: readonly CodingSubmodule[];
  /** What the engineer has to know about any that stay empty. */
  readonly notes: readonly string[];
}

/**
 * Fills those submodules of a new worktree that the engineer has in their own checkout, without a
 * network.
 */
export async function addSubmodules(checkout: string, worktree: string): Promise<AddedSubmodules> {
  const notes: string[] = [];
  const submodules: CodingSubmodule[] = [];
  // Without a branch, the next `git submodule update` would leave the agent's commits behind.
  const branch = `kelvo/${basename(worktree)}`;

  async function addBelow(theirs: string, folder: string): Promise<void> {
    const listed = await listSubmodules(folder);
    const known = listed.length > 0 ? await listSubmodules(theirs) : [];
    for (const { name, path, commit } of listed) {
      const [from, to] = [join(theirs, path), join(folder, path)];
      if (!(await isInPlace(from)) || !existsSync(join(from, '.git'))) continue;
      try {
        // Anybody's commits may name the folder of any other repository.
        if (!known.some((each) => each.name === name && each.path === path)) {
          throw new Error('Another repository is in its place in your own checkout.');
        }
        // On a disk that ignores capitals, a commit can have the submodule `Libs/a` and a link `libs`.
        if (!(await isInPlace(to))) {
          throw new Error("Its folder isn't there, or is reached through a link.");
        }
        await runSafeGit(from, ['cat-file', '-e', `${commit}^{commit}`]).catch(() => {
          throw new Error(
            `Its commit ${commit.slice(0, 10)} isn't on this computer yet: "git submodule update --init" in the worktree fetches it.`,
          );
        });
        await checkFilters(from);
        const repository = join(await gitFolder(folder), 'modules', name);
        const original = await commonFolder(from);
        await clone(original, to, repository);
        await checkOut(to, branch, commit);
        submodules.push({
          path: relative(root, to),
          repository: relative(own, repository),
          // Also found if the engineer moves everything.
          original: isWithin(common, original) ? relative(common, original) : original,
        });
      } catch (error) {
        notes.push(`The submodule ${relative(root, to)} is empty. ${errorText(error)}`);
        continue;
      }
      await addBelow(from, to);
    }
  }

  const root = await realpath(worktree);
  const own = await gitFolder(root);
  const common = await commonFolder(root);
  try {
    const theirs = await realpath(checkout);
    if (existsSync(join(root, '.gitmodules')) && (await mayBeMadeByCommands(theirs))) {
      throw new Error(
        `The agent's commands have worked in ${theirs}, so nothing is copied from there. "git submodule update --init" in the worktree fetches them.`,
      );
    }
    await addBelow(theirs, root);
  } catch (error) {
    notes.push(`Some submodules may be empty. ${errorText(error)}`);
  }
  return { submodules, notes };
}

/** What the engineer's own git needs there besides the settings. Commands can read it, so no keys. */
const OWN_FILES = ['hooks', 'info'];

/** Clones the engineer's repository, with all branches, tags and settings, for the checkout in `to`. */
async function clone(original: string, to: string, repository: string): Promise<void> {
  await mkdir(dirname(repository), { recursive: true });
  // Fails if something is in its place.
  await runSafeGit(dirname(repository), [
    'clone',
    '-q',
    '--mirror',
    // Commands can only read what the repository itself borrows.
    '--dissociate',
    '--template=',
    original,
    repository,
  ]);
  await ownObjects(repository);
  for (const name of OWN_FILES) {
    const source = join(original, name);
    if (existsSync(source)) await cp(source, join(repository, name), { recursive: true });
  }
  const settings = await readFile(join(original, 'config'), 'utf8');
  await writeFile(join(repository, 'config'), [
    settingText({ key: 'lfs.storage', value: join(original, 'lfs') }),
    // The folder's own file leads to the repository.
    settings.replace(/^[ \t]*worktree = .*\n/m, ''),
    settingText({ key: 'core.bare', value: 'false' }),
  ]);
  await pointTo(to, repository);
}

/** Git has only given the files another name. Through that, commands could change the engineer's. */
async function ownObjects(repository: string): Promise<void> {
  const objects = join(repository, 'objects');
  // Takes no time or space where the disk can do that.
  await cp(objects, `${objects}.own`, { recursive: true, mode: constants.COPYFILE_FICLONE });
  await rm(objects, { recursive: true });
  await rename(`${objects}.own`, objects);
}

async function checkOut(folder: string, branch: string, commit: string): Promise<void> {
  const args = ['checkout', '-q', '-f', '--no-track', '-B', branch, commit];
  try {
    await fillCheckout(folder, args, folder);
  } catch (error) {
    await rm(await gitFolder(folder), { recursive: true, force: true });
    await rm(folder, { recursive: true, force: true });
    await mkdir(folder);
    throw error;
  }
}
