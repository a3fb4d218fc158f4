import { expect, test } from 'vitest';

import { newTestRepository } from '../../../shared/testRepository.ts';
import { nodeExec } from '../git/safeGit.ts';
import { reviewSummary, worktreeDiff } from './worktreeState.ts';

test('a worktree reports what has been done since a commit', async () => {
  const { folder, git, commit, write } = await newTestRepository();
  await commit('first', { 'a.txt': 'a\n' });
  const base = (await git('rev-parse', 'HEAD')).trim();
  await commit('second', { 'blåbær.txt': 'b\n' });
  // Git could take the second file for a commit.
  await commit('third', { 'a.txt': 'c\n', HEAD: '' });
  expect(await reviewSummary(nodeExec, folder, base)).toEqual({ commits: 2, filesChanged: 3 });
  await write({ 'a.txt': 'not committed\n' });
  expect(await worktreeDiff(folder, base)).toContain('\n-a\n+not committed\n');
  await expect(reviewSummary(nodeExec, '/gone', base)).rejects.toThrow();
});

test('the next run doesn’t read what a filter hides, even if the last one has lifted the rule', async () => {
  const { folder, git, commit, write } = await newTestRepository();
  await git('config', 'filter.secret.clean', 'tr a-z n-za-m');
  await git('config', 'filter.secret.smudge', 'tr a-z n-za-m');
  await commit('first', { '.gitattributes': '*.key filter=secret\n', 'å.key': 'one', b: 'one\n' });
  const base = (await git('rev-parse', 'HEAD')).trim();
  await write({ 'å.key': 'password', b: 'two\n' });
  expect(await worktreeDiff(folder, base)).toMatch(/^diff --git a\/b b\/b\n[^]*-one\n\+two\n$/);
  await write({ '.gitattributes': '' });
  expect(await worktreeDiff(folder, base)).not.toContain('password');
});
