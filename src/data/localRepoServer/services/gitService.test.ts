/*
 * Runs the git service against real repositories, so the expectations cover both the arguments
 * given to git and the parsing of what it prints. Each test starts with a new repository under the
 * id "a" and a folder without git under "plain", and then builds its own history step by step.
 * Blame output that breaks off is handed straight to the parser instead.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, it } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import { newTestRepository, type TestRepository } from '../../../shared/testRepository.ts';
import { parseBlameOutput } from './blameOutput.ts';
import { createGitService, type GitService } from './gitService.ts';
import { testRepos } from './testRepos.ts';

let repo: TestRepository;
let git: GitService;

beforeEach(async () => {
  repo = await newTestRepository();
  git = createGitService(testRepos({ a: repo.folder, plain: newTestFolder() }));
});

/**
 * Takes its options type from the service's method, so the two can't drift apart.
 */
const messages = async (options: Parameters<GitService['getCommits']>[1]) =>
  (await git.getCommits('a', options)).commits.map((commit) => commit.message);

it('lists commits of a branch, a folder or a file with an odd name', async () => {
  // A repository without commits gives an empty list, not an error.
  expect(await git.getCommits('a')).toEqual({ commits: [], total: 0 });
  await repo.commit('Første\n\nmed mer tekst', { 'app/[id]/page.tsx': '1', 'blåbær.md': '1' });
  // As a glob pattern, app/[id]/page.tsx would match this path too. The query for that name below
  // must find just the first commit, which shows that brackets are taken literally.
  await repo.commit('other page', { 'app/i/page.tsx': '1' });
  await repo.git('switch', '-q', '-c', 'topic');
  await repo.commit('on topic', { 'blåbær.md': '2' });
  // Back on main, so that the commit on topic can be found only by naming its branch.
  await repo.git('switch', '-q', 'main');

  // The total counts the returned commits: 1 here, although main has two.
  const { commits, total } = await git.getCommits('a', { limit: 1 });
  const hash = (await repo.git('rev-parse', 'HEAD')).trim();
  expect([commits, total]).toEqual([
    [
      {
        hash,
        shortHash: hash.slice(0, 7),
        message: 'other page',
        author: 'Åse Berg',
        authorEmail: 'aase@example.com',
        date: expect.stringMatching(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d([+-]\d\d:\d\d|Z)$/),
      },
    ],
    1,
  ]);
  expect(await messages({ path: 'app/[id]/page.tsx' })).toEqual(['Første']);
  expect(await messages({ path: 'app' })).toEqual(['other page', 'Første']);
  // A limit of 0 doesn't mean none: both commits come back.
  expect(await messages({ branch: 'topic', path: 'blåbær.md', limit: 0 })).toEqual([
    'on topic',
    'Første',
  ]);
  // A branch that looks like an option must reach git as a revision, or --all would list the
  // commits of every branch.
  await expect(git.getCommits('a', { branch: '--all' })).rejects.toThrow("bad revision '--all'");
  await expect(git.getCommits('a', { path: '/etc' })).rejects.toMatchObject({
    code: 'PATH_OUTSIDE_REPO',
  });
  // With the two earlier commits, main now has 2 + 21 = 23. Without a limit 20 are returned, and a
  // limit of 150 returns them all.
  for (let index = 0; index < 21; index++) await repo.commit(`${index}`);
  expect([await messages({}), await messages({ limit: 150 })]).toMatchObject([
    { length: 20 },
    { length: 23 },
  ]);
});

it('says who last changed each line', async () => {
  await repo.commit('first', { 'blå bær.txt': 'one\n\ttwo\nthree\n' });
  await repo.commit('second', { 'blå bær.txt': 'one\n2\nthree\n', '.env': 'KEY=1' });
  // Left uncommitted, so the fourth line has no commit of its own and its message is whatever git
  // puts there.
  await repo.write({ 'blå bær.txt': 'one\n2\nthree\nfour\n' });
  // A start of 0 selects the whole file, even with an end of 2.
  const { lines } = await git.getBlame('a', 'blå bær.txt', 0, 2);
  expect(lines.map((line) => [line.lineNumber, line.content, line.commit.message])).toEqual([
    [1, 'one', 'first'],
    [2, '2', 'second'],
    [3, 'three', 'first'],
    [4, 'four', expect.any(String)],
  ]);
  expect(lines[2]?.commit).toEqual({
    hash: expect.stringMatching(/^[0-9a-f]{40}$/),
    shortHash: lines[2]?.commit.hash.slice(0, 7),
    author: 'Åse Berg',
    date: expect.stringMatching(/^\d{4}-.*\.000Z$/),
    message: 'first',
  });
  expect((await git.getBlame('a', 'blå bær.txt', 2, 3)).lines).toHaveLength(2);
  await expect(git.getBlame('a', 'gone')).rejects.toThrow('File not found');
  await expect(git.getBlame('a', '../x')).rejects.toMatchObject({ code: 'PATH_OUTSIDE_REPO' });
  await expect(git.getBlame('a', '.env')).rejects.toMatchObject({ code: 'SECRET_FILE_BLOCKED' });
});

it('parses blame output that breaks off', () => {
  const hash = 'a'.repeat(40);
  // The second header has no description and reuses the first one's commit, and its lone tab means
  // an empty line of text. The third has no text row before the output ends, so it yields no line.
  const output = `\n${hash} 1 1 2\nauthor Zarn\n\tone\n${hash} 2 2\n\t\n${hash} 3 3 1\n`;
  // Without author-time and summary rows, date and message are empty strings.
  const commit = { hash, shortHash: 'aaaaaaa', author: 'Zarn', date: '', message: '' };
  expect(parseBlameOutput(output).lines).toEqual([
    { lineNumber: 1, content: 'one', commit },
    { lineNumber: 2, content: '', commit },
  ]);
});

it('summarises changes between commits and in the work tree', async () => {
  // The tab in the name is also the separator between the counts and the name, so the parser must
  // split off just the first two fields.
  await repo.commit('first', {
    'a\tb.txt': '1\n2\n',
    binary: Buffer.from('a\0'),
    'old.txt': 'x\n',
  });
  // For a move git leaves the name field empty and adds the old and the new name. The result
  // reports the new one.
  await repo.git('mv', 'old.txt', 'new.txt');
  await repo.commit('second', { 'a\tb.txt': '1\n3\n4\n', binary: Buffer.from('b\0') });
  // Written after the second commit, so it shows up in comparisons with the work tree but not
  // between the two commits.
  await repo.write({ 'new.txt': 'x\ny\n' });
  const file = (path: string, additions: number, deletions: number, binary = false) => ({
    path,
    status: 'modified',
    additions,
    deletions,
    binary,
  });
  expect(await git.getDiff('a', { fromCommit: 'HEAD~1', toCommit: 'HEAD' })).toEqual({
    files: [file('a\tb.txt', 2, 1), file('binary', 0, 0, true), file('new.txt', 0, 0)],
    totalAdditions: 2,
    totalDeletions: 1,
  });
  const unstaged = { files: [file('new.txt', 1, 0)], totalAdditions: 1, totalDeletions: 0 };
  // Without fromCommit, toCommit has no effect: the result is the same as for the unstaged
  // changes.
  expect(await git.getDiff('a', { toCommit: 'HEAD~1' })).toEqual(unstaged);
  expect(await git.getDiff('a', { fromCommit: 'HEAD', path: 'new.txt' })).toEqual(unstaged);
  // Bad references must give the same message with and without a path, including one that looks
  // like an option of git.
  for (const path of [undefined, 'new.txt']) {
    for (const fromCommit of ['nope', '--output=x']) {
      await expect(git.getDiff('a', { fromCommit, path })).rejects.toThrow(
        'Invalid commit reference',
      );
    }
  }
});

it('reports branches and the state of the work tree', async () => {
  const upstream = await newTestRepository();
  await upstream.commit('base', { 'a.txt': '1', 'b c.txt': '1', 'moved from': 'text\n' });
  await repo.git('remote', 'add', 'origin', upstream.folder);
  await repo.git('fetch', '-q', 'origin');
  // Gives main its first commit, the upstream one, so that the next local commit puts it exactly
  // one ahead.
  await repo.git('reset', '-q', '--hard', 'origin/main');
  await repo.git('branch', '-q', '--set-upstream-to=origin/main');
  // An alias, which the list of branches must leave out: two entries are expected below, not
  // three.
  await repo.git('symbolic-ref', 'refs/remotes/origin/HEAD', 'refs/remotes/origin/main');
  await repo.commit('ahead');
  await repo.git('mv', 'moved from', 'moved to');
  // The spaces test that paths are put together again after an entry is split at spaces. The name
  // "branch.head x" resembles a status header, but its entry starts with "?" and not "#".
  await repo.write({ 'b c.txt': '2', 'ny/blåbær': '', 'branch.head x': '' });

  // Git prints the counts as +1 and -0, and behind is returned without its sign. The old name
  // "moved from" follows as an entry of its own and must be skipped.
  expect(await git.getStatus('a')).toEqual({
    branch: 'main',
    ahead: 1,
    behind: 0,
    staged: ['moved to'],
    modified: ['b c.txt'],
    untracked: ['branch.head x', 'ny/blåbær'],
  });
  const tip = (await repo.git('rev-parse', '--short', 'HEAD')).trim();
  const { current, branches } = await git.getBranches('a');
  expect(current).toBe('main');
  expect(branches).toMatchObject([
    { name: 'main', isRemote: false, isCurrent: true, lastCommit: tip },
    { name: 'origin/main', isRemote: true, isCurrent: false },
  ]);
  await repo.git('checkout', '-q', '--detach');
  expect((await git.getStatus('a')).branch).toBe('unknown');
  // With no branch checked out, git's own description stands in for the branch name, whereas the
  // status says "unknown".
  expect((await git.getBranches('a')).current).toContain('detached at');

  await expect(git.getStatus('plain')).rejects.toThrow('Not a git repository');
  await expect(git.getStatus('none')).rejects.toThrow('Repository not found');
  // Earlier calls for this repository succeeded, so the error shows that their outcome isn't
  // relied on later.
  await rm(join(repo.folder, '.git'), { recursive: true });
  await expect(git.getBranches('a')).rejects.toThrow('Not a git repository');
});
