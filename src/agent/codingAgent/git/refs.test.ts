/*
 * Follows one repository from before its first commit to a detached HEAD, and asks `refs.ts` after
 * each change, both in the main checkout and in a worktree.
 */
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import { newTestRepository } from '../../../shared/testRepository.ts';
import { branchCommit, currentBranch, headCommit, kelvoBranches } from './refs.ts';

test('commits and branches are found, whatever is checked out', async () => {
  const { folder, git, commit } = await newTestRepository();
  const read = async (from = folder) => [await currentBranch(from), await headCommit(from)];
  // Without a commit, git can't resolve HEAD, so both questions fail, which counts as undefined.
  expect(await read()).toEqual([undefined, undefined]);
  await commit('first');
  const first = (await git('rev-parse', 'HEAD')).trim();
  expect(await read()).toEqual(['main', first]);

  await git('branch', 'kelvo/packed');
  // All that is left of a branch that was pushed and then deleted.
  await git('config', 'branch.kelvo/pushed.merge', 'refs/heads/kelvo/pushed');
  // From here on, the branches so far are in one packed file and no longer in a file each.
  await git('pack-refs', '--all');
  await commit('second');
  const second = (await git('rev-parse', 'HEAD')).trim();
  const worktree = join(newTestFolder(), 'fix');
  await git('worktree', 'add', '-q', '-b', 'kelvo/fix', worktree, 'kelvo/packed');
  expect(await read()).toEqual(['main', second]);
  expect(await read(worktree)).toEqual(['kelvo/fix', first]);
  // `fix` and `packed` are branches, while `pushed` comes only from the setting that is left of
  // it.
  expect((await kelvoBranches(worktree)).toSorted()).toEqual(['fix', 'packed', 'pushed']);
  expect(await branchCommit(worktree, 'main')).toBe(second);
  expect(await branchCommit(folder, 'kelvo/packed')).toBe(first);
  expect(await branchCommit(folder, 'missing')).toBeUndefined();

  await git('checkout', '-q', '--detach', first);
  expect(await read()).toEqual(['HEAD', first]);
});
