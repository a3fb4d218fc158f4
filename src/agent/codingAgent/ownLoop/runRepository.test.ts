/*
 * Checks what passes between the engineer's repository and the separate one that a run gets for
 * its worktree. `createRunRepository` puts the worktree on the run's repository, the function from
 * `createCommitSharer` brings commits over while the run goes on, and `closeRunRepository` brings
 * over the rest and gives the worktree back. The tests play the run's commands through `git` and
 * the engineer through `engineers`, then compare the refs. Commits have to arrive under the
 * session's branch names, while the engineer's own refs stay as they were.
 */
import { createHash } from 'node:crypto';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, test } from 'vitest';

import { gitOutput } from '../../../shared/git.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { newTestRepository, type TestRepository } from '../../../shared/testRepository.ts';
import { createCommitSharer, createRunRepository, closeRunRepository } from './runRepository.ts';

let engineers: TestRepository;
let worktree: string;
beforeEach(async () => {
  engineers = await newTestRepository();
  await engineers.git('config', 'user.name', 'Åse Berg');
  await engineers.git('config', 'user.email', 'aase@example.com');
  await engineers.commit('first', { a: '1\n' });
  await engineers.git('branch', 'develop');
  await engineers.git('tag', 'v1');
  // The stash adds a ref that the run must neither see nor lose, and puts `a` back to `1`.
  await engineers.write({ a: 'unfinished\n' });
  await engineers.git('stash', '-q');
  worktree = join(newTestFolder(), 'fix');
  await engineers.git('worktree', 'add', '-q', '-b', 'kelvo/fix', worktree);
});

/**
 * Acts on the repository that the worktree belongs to at that moment: the run's until
 * `closeRunRepository`, the engineer's afterwards.
 */
const git = (...args: string[]) => gitOutput(worktree, args);

/**
 * The content has to differ from what is committed, or git has nothing to commit and the call
 * rejects.
 */
async function commit(message: string, content: string): Promise<void> {
  await writeFile(join(worktree, 'a'), content);
  await git('commit', '-qam', message);
}

/**
 * Prints one line for a commit with the names of the refs on it, so refs that share a commit share
 * a line, as in `tag: v1, develop: first`.
 */
const refs = () => engineers.git('log', '--no-walk', '--all', '--format=%D: %s');

test('the engineer’s repository gets a run’s commits and no other change', async () => {
  await createRunRepository(worktree);
  expect(await git('stash', 'list')).toBe('');
  await commit('fixed', '2\n');
  await createCommitSharer(worktree)();
  expect(await refs()).toContain('kelvo/fix: fixed');
  await git('checkout', '-q', 'develop');
  await commit('elsewhere', '3\n');
  await git('checkout', '-q', 'kelvo/fix');
  // The deletions and the replacement stay in the run's repository: `v1` and `main` are still
  // expected below, and no replace ref is.
  await git('tag', '-d', 'v1');
  await git('branch', '-D', 'main');
  await git('replace', 'HEAD', 'develop');
  await writeFile(join(worktree, 'new'), 'not committed');
  await git('add', 'new');
  await engineers.commit('meanwhile', { b: '' });
  // Closing has to work even after the engineer's objects were repacked and the unreachable ones
  // deleted.
  await engineers.git('gc', '-q', '--prune=now');
  await closeRunRepository(worktree);

  // The empty string comes from the output's last newline. The run's `develop` arrives as
  // `kelvo/fix.develop`, because the engineer's `develop` has to stay at `first`.
  expect((await refs()).split('\n').toSorted()).toEqual([
    '',
    'HEAD -> main: meanwhile',
    'kelvo/fix.develop: elsewhere',
    'kelvo/fix: fixed',
    'refs/stash: WIP on main: ' + (await engineers.git('log', '-1', '--format=%h %s', 'v1')).trim(),
    'tag: v1, develop: first',
  ]);
  // Had the replacement come along, git would read `develop`'s commit here and print `3`.
  expect(await engineers.git('show', 'kelvo/fix:a')).toBe('2\n');
  // The file `new` stays on disk but is untracked again, so what the run had staged isn't taken
  // over.
  expect(await git('status', '--porcelain', '-b')).toBe('## kelvo/fix\n?? new\n');
  await engineers.git('worktree', 'remove', '--force', worktree);
});

test('the engineer’s commits on the session’s branches are kept, whatever a run does to those branches', async () => {
  await createRunRepository(worktree);
  await git('checkout', '-q', '-b', 'other');
  await commit('first run', '2\n');
  await git('checkout', '-q', 'kelvo/fix');
  await closeRunRepository(worktree);
  // The run is closed, so this commit goes into the engineer's repository. The amend in the next
  // run drops it from the branch, which is why it is expected under `kelvo/fix.was`.
  await commit('reviewed', '3\n');

  const { gitCommonDir = '' } = await createRunRepository(worktree);
  await git('commit', '-q', '--amend', '-m', 'rewritten');
  await git('branch', '-f', 'kelvo/fix.other', 'HEAD');
  await engineers.git('checkout', '-q', 'kelvo/fix.other');
  // The run has moved the same branch to `rewritten`, so the two sides now disagree. The run's
  // commit gets the name, and this one is kept beside it.
  await engineers.commit('meanwhile', { b: '' });
  await engineers.git('checkout', '-q', 'main');
  // The ref names an object that doesn't exist. It must not keep the other branches from being
  // shared.
  await writeFile(join(gitCommonDir, 'refs/heads/broken'), `${'1'.repeat(40)}\n`);
  await createCommitSharer(worktree)();
  await git('commit', '-q', '--amend', '-m', 'rewritten again');
  // What a command does that fetches without the history.
  await git('fetch', '-q', '--depth=1', `file://${engineers.folder}`, 'kelvo/fix.other');
  // Listing HEAD in `shallow` makes git treat it as a commit without parents, although its history
  // is there.
  await writeFile(join(gitCommonDir, 'shallow'), await git('rev-parse', 'HEAD'));
  await closeRunRepository(worktree);
  const kept = (await refs()).replaceAll(/was-\w+/g, 'was').split('\n');
  expect(kept.filter((line) => line.startsWith('kelvo/')).toSorted()).toEqual([
    'kelvo/fix.other.was: meanwhile',
    'kelvo/fix.other: rewritten',
    'kelvo/fix.was: reviewed',
    'kelvo/fix: rewritten again',
  ]);
});

test('a merge that waits for its next step continues in the next run', async () => {
  await createRunRepository(worktree);
  await commit('ours', 'ours\n');
  await git('checkout', '-q', '-b', 'other', 'develop');
  await commit('theirs', 'theirs\n');
  // Both branches change the same line of `a`, so the merge stops with a conflict and leaves its
  // state for the next commit.
  await expect(git('merge', 'kelvo/fix')).rejects.toThrow();
  await closeRunRepository(worktree);
  expect(await refs()).toContain('kelvo/fix.other: theirs');

  await createRunRepository(worktree);
  await commit('merged', 'both\n');
  await closeRunRepository(worktree);
  // Two parent hashes prove that the commit concluded the merge. Had its state been lost between
  // the runs, there would be one.
  expect(await git('log', '-1', '--format=%D: %s, %p')).toMatch(
    /^HEAD -> kelvo\/fix.other: merged, \w+ \w+\n$/,
  );
});

test('commits of a killed program are kept, even if commands have broken its repository', async () => {
  await createRunRepository(worktree);
  await commit('first run', '2\n');
  // The first run was never closed, as after a crash. Its commit has to be in the engineer's
  // repository as soon as the next run begins.
  const { gitCommonDir = '' } = await createRunRepository(worktree);
  expect(await refs()).toContain('kelvo/fix: first run');
  // Without `HEAD`, git no longer accepts the folder as a repository.
  await rm(join(gitCommonDir, 'HEAD'));
  await closeRunRepository(worktree);
  expect(await git('status', '--porcelain', '-b')).toBe('## kelvo/fix\n');
});

test('large files that git stores only by name are kept too', async () => {
  const { gitCommonDir = '' } = await createRunRepository(worktree);
  const name = createHash('sha256').update('large').digest('hex');
  // Git LFS names a file by the SHA-256 of its content. This name belongs to `other`, but the file
  // will contain `large`, so it must not reach the engineer.
  const forged = createHash('sha256').update('other').digest('hex');
  const folder = join('lfs', 'objects', name.slice(0, 2), name.slice(2, 4));
  await mkdir(join(gitCommonDir, folder), { recursive: true });
  await writeFile(join(gitCommonDir, folder, name), 'large');
  await writeFile(join(gitCommonDir, folder, forged), 'large');
  await closeRunRepository(worktree);
  const kept = join(engineers.folder, '.git', folder);
  expect(await readFile(join(kept, name), 'utf8')).toBe('large');
  await expect(readFile(join(kept, forged))).rejects.toThrow('ENOENT');
});
