import { existsSync } from 'node:fs';
import { cp, mkdir, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join, relative } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { commonFolder, gitFolder } from '../git/gitFolders.ts';
import { settingText } from '../git/gitSetting.ts';
import { WITHOUT_LFS_FILES, writeLfsFiles } from '../git/lfs.ts';
import { runSafeGit } from '../git/safeGit.ts';
import { isInPlace, listSubmodules, ORIGINAL, pointTo } from '../git/submodules.ts';

/**
 * Fills those submodules of a new worktree that the engineer has in their own checkout, without a
 * network. Returns what they have to know about any that stay empty.
 */
export async function addSubmodules(checkout: string, worktree: string): Promise<string[]> {
  const notes: string[] = [];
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
        await runSafeGit(from, ['cat-file', '-e', `${commit}^{commit}`]).catch(() => {
          throw new Error(
            `Its commit ${commit.slice(0, 10)} isn't on this computer yet: "git submodule update --init" in the worktree fetches it.`,
          );
        });
        await clone(from, to, join(await gitFolder(folder), 'modules', name));
        await checkOut(to, branch, commit);
      } catch (error) {
        notes.push(`The submodule ${relative(root, to)} is empty. ${errorText(error)}`);
        continue;
      }
      await addBelow(from, to);
    }
  }

  const root = await realpath(worktree);
  try {
    await addBelow(await realpath(checkout), root);
  } catch (error) {
    notes.push(`Some submodules may be empty. ${errorText(error)}`);
  }
  return notes;
}

/** What filters, hooks and Git LFS need besides the settings. */
const OWN_FILES = ['hooks', 'info', 'git-crypt'];

/** Clones the repository of the engineer's checkout in `from`, with all branches, tags and settings. */
async function clone(from: string, to: string, repository: string): Promise<void> {
  const original = await commonFolder(from);
  await mkdir(dirname(repository), { recursive: true });
  // The files are shared on the disk. Fails if something is in its place.
  await runSafeGit(from, ['clone', '-q', '--mirror', '--template=', original, repository]);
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
    settingText({ key: ORIGINAL, value: original }),
  ]);
  await pointTo(to, repository);
}

async function checkOut(folder: string, branch: string, commit: string): Promise<void> {
  const args = ['checkout', '-q', '-f', '--no-track', '-B', branch, commit];
  try {
    await runSafeGit(folder, [...WITHOUT_LFS_FILES, ...args]);
    await writeLfsFiles(folder);
  } catch (error) {
    await rm(await gitFolder(folder), { recursive: true, force: true });
    await rm(folder, { recursive: true, force: true });
    await mkdir(folder);
    throw error;
  }
}
