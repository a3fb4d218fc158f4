import { expect, test } from 'vitest';

import { newTestRepository } from '../../../shared/testRepository.ts';
import { nodeExec } from '../git/safeGit.ts';
import { currentBranch, headSha, reviewSummary, worktreeDiff } from './worktreeState.ts';

test('a worktree reports its commit, its branch and what has been done since', async () => {
  const { folder, git, commit, write } = await newTestRepository();
  expect(await headSha(nodeExec, folder)).toBeUndefined();
  await commit('first', { 'a.txt': 'a\n' });
  const base = (await headSha(nodeExec, folder)) ?? '';
  expect([base, await currentBranch(nodeExec, folder)]).toEqual([
    (await git('rev-parse', 'HEAD')).trim(),
    'main',
  ]);
  await commit('second', { 'blåbær.txt': 'b\n' });
  // Git could take the second file for a commit.
  await commit('third', { 'a.txt': 'c\n', HEAD: '' });
  expect(await reviewSummary(nodeExec, folder, base)).toEqual({ commits: 2, filesChanged: 3 });
  await write({ 'a.txt': 'not committed\n' });
  expect(await worktreeDiff(folder, base)).toContain('\n-a\n+not committed\n');
  await expect(reviewSummary(nodeExec, '/gone', base)).rejects.toThrow();
});
