import { expect, test } from 'vitest';

import { newTestRepository } from '../../../shared/testRepository.ts';
import { createInWorktree } from '../sandbox/inWorktree.ts';
import { reviewWorktree, worktreeDiff } from './worktreeState.ts';

const inWorktree = createInWorktree({ sandboxExec: '/nowhere', hidden: [] });
const startOf = (worktreePath: string, baseSha: string) => ({
  worktreePath,
  baseSha,
  repoPath: null,
});
const diffOf = async (...start: Parameters<typeof startOf>) =>
  (await worktreeDiff(inWorktree, startOf(...start))).diff;

test('a worktree reports what has been done since a commit', async () => {
  const { folder, git, commit, write } = await newTestRepository();
  await commit('first', { 'a.txt': 'a\n', 'old.txt': 'old\n' });
  const base = (await git('rev-parse', 'HEAD')).trim();
  await git('mv', 'old.txt', 'new.txt');
  await commit('second', { 'blåbær.txt': 'b\n' });
  // Git could take the second file for a commit.
  await commit('third', { 'a.txt': 'c\n', HEAD: '' });
  const review = { branch: 'main', newCommits: 1, commits: 2, filesChanged: 4 };
  const headAtStart = (await git('rev-parse', 'HEAD^')).trim();
  const start = startOf(folder, base);
  expect(await reviewWorktree(inWorktree, start, headAtStart)).toEqual(review);
  await write({ 'a.txt': 'not committed\n' });
  const head = (await git('rev-parse', 'HEAD')).trim();
  expect(await worktreeDiff(inWorktree, startOf(folder, base))).toEqual({
    head,
    diff: expect.stringContaining('\n-a\n+not committed\n') as string,
  });
  await git('checkout', '-q', '--detach');
  expect(await reviewWorktree(inWorktree, start, headAtStart)).toEqual({
    ...review,
    branch: undefined,
  });
  await expect(reviewWorktree(inWorktree, startOf('/gone', base))).rejects.toThrow();
});

test('the next run learns the names of files that git doesn’t know', async () => {
  const { folder, git, commit, write } = await newTestRepository();
  await commit('first', { '.gitignore': 'ignored\n' });
  const base = (await git('rev-parse', 'HEAD')).trim();
  await write({ ignored: '', 'node_modules/a/a.js': '', 'node_modules/b/b.js': '', 'ø.txt': 'ø' });
  expect(await diffOf(folder, base)).toBe('?? node_modules/\n?? ø.txt\n');
  await write(Object.fromEntries(Array.from({ length: 25 }, (_, at) => [`${at}`, ''])));
  expect(await diffOf(folder, base)).toMatch(/^(\?\? \d+\n){20}\?\? and 7 more\n$/);
});

test('the next run and the review see the session’s own changes, and not what it has merged', async () => {
  const { folder, git, commit } = await newTestRepository();
  const commitOn = async (branch: string, name: string) => {
    await git('checkout', '-q', branch);
    await commit(name, { [name]: '1\n' });
  };
  await commit('first', { first: '1\n' });
  const start = startOf(folder, (await git('rev-parse', 'HEAD')).trim());
  for (const branch of ['develop', 'kelvo/fix']) await git('branch', branch);
  await commitOn('develop', 'theirs');
  await commitOn('kelvo/fix', 'own');
  const filesSince = async (more: { repoPath?: string; baseBranch?: string }) => {
    const { diff } = await worktreeDiff(inWorktree, { ...start, ...more });
    return Array.from(diff.matchAll(/^\+\+\+ b\/(.*)$/gm), ([, file]) => file);
  };
  const ofDevelop = { repoPath: folder, baseBranch: 'develop' };
  await git('merge', '-q', '--no-commit', 'develop');
  expect(await filesSince(ofDevelop)).toEqual(['own']);
  await git('commit', '-q', '-m', 'Merge');
  // Somebody tries the work.
  await git('branch', 'try');
  expect(await filesSince(ofDevelop)).toEqual(['own']);
  // Its own commit, and the merge.
  const review = { branch: 'kelvo/fix', newCommits: 2, commits: 2, filesChanged: 1 };
  const all = { ...start, ...ofDevelop };
  expect(await reviewWorktree(inWorktree, all, start.baseSha)).toEqual(review);
  await git('update-ref', 'refs/remotes/origin/main', 'develop');
  expect(await filesSince({ repoPath: folder })).toEqual(['own']);
  // A new project's own branch is the main one.
  await git('branch', '-f', 'main');
  expect(await filesSince({})).toEqual(['own', 'theirs']);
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

test('in the middle of a merge of main, a session on an unmerged branch doesn’t see what others did', async () => {
  const { folder, git, commit } = await newTestRepository();
  await commit('first', { first: '1\n' });
  await git('checkout', '-q', '-b', 'feature');
  await commit('feature', { feature: '1\n' });
  const baseSha = (await git('rev-parse', 'HEAD')).trim();
  await git('checkout', '-q', 'main');
  await commit('theirs', { theirs: '1\n' });
  await git('checkout', '-q', '-b', 'kelvo/fix', 'feature');
  await commit('own', { own: '1\n' });
  await git('merge', '-q', '--no-commit', 'main');
  const start = { worktreePath: folder, repoPath: folder, baseSha, baseBranch: 'feature' };
  expect((await worktreeDiff(inWorktree, start)).diff).not.toContain('theirs');
});
