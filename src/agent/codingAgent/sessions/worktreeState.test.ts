import { expect, test } from 'vitest';

import { newTestRepository } from '../../../shared/testRepository.ts';
import { createInWorktree } from '../sandbox/inWorktree.ts';
import { reviewWorktree, worktreeDiff } from './worktreeState.ts';

const inWorktree = createInWorktree({ sandboxExec: '/nowhere', hidden: [] });
const diffOf = async (folder: string, base: string) =>
  (await worktreeDiff(inWorktree, folder, base)).diff;

test('a worktree reports what has been done since a commit', async () => {
  const { folder, git, commit, write } = await newTestRepository();
  await commit('first', { 'a.txt': 'a\n' });
  const base = (await git('rev-parse', 'HEAD')).trim();
  await commit('second', { 'blåbær.txt': 'b\n' });
  // Git could take the second file for a commit.
  await commit('third', { 'a.txt': 'c\n', HEAD: '' });
  const review = { branch: 'main', newCommits: 1, commits: 2, filesChanged: 3 };
  const headAtStart = (await git('rev-parse', 'HEAD^')).trim();
  const since = { headAtStart, baseSha: base };
  expect(await reviewWorktree(inWorktree, folder, since)).toEqual(review);
  await write({ 'a.txt': 'not committed\n' });
  const head = (await git('rev-parse', 'HEAD')).trim();
  expect(await worktreeDiff(inWorktree, folder, base)).toEqual({
    head,
    diff: expect.stringContaining('\n-a\n+not committed\n') as string,
  });
  await git('checkout', '-q', '--detach');
  expect(await reviewWorktree(inWorktree, folder, since)).toEqual({ ...review, branch: undefined });
  await expect(reviewWorktree(inWorktree, '/gone', since)).rejects.toThrow();
});

test('the next run doesn’t read what a filter hides, even if the last one has lifted the rule', async () => {
  const { folder, git, commit, write } = await newTestRepository();
  await git('config', 'filter.secret.clean', 'tr a-z n-za-m');
  await git('config', 'filter.secret.smudge', 'tr a-z n-za-m');
  await commit('first', { '.gitattributes': '*.key filter=secret\n', 'å.key': 'one', b: 'one\n' });
  const base = (await git('rev-parse', 'HEAD')).trim();
  await write({ 'å.key': 'password', b: 'two\n' });
  expect(await diffOf(folder, base)).toMatch(/^diff --git a\/b b\/b\n[^]*-one\n\+two\n$/);
  await write({ '.gitattributes': '' });
  expect(await diffOf(folder, base)).not.toContain('password');
});
