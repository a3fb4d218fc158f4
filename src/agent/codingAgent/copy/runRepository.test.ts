/*
 * These tests check what the engineer's repository, the worktree and the run's repository hold
 * after real git commands have passed between them. Each test starts from a new repository with
 * one linked worktree, hands that worktree to a run, lets the run and often the engineer change
 * things, and then gives it back. The results are read through git or straight from the files.
 * Tests of a killed program skip the give-back and rely on the next create or close to make up for
 * it.
 */
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readFile, rename, rm, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, test, vi } from 'vitest';

import { gitOutput } from '../../../shared/git.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { testGit } from '../../../shared/testGit.ts';
import { testRepositories, type TestRepository } from '../../../shared/testRepository.ts';
import { fetchCommits, fetchLateRefs } from './fetchCommits.ts';
import {
  closeRunRepository,
  continueRunRepository,
  createCommitSharer,
  createRunRepository,
  pauseRunRepository,
} from './runRepository.ts';

/**
 * Leaves one commit that `main`, `develop` and `v1` share, and a stash that belongs to the
 * engineer. A run must neither see that stash nor lose it.
 */
const newEngineers = testRepositories(async ({ git, write, commit }) => {
  await git('config', 'user.name', 'Åse Berg');
  await git('config', 'user.email', 'aase@example.com');
  await commit('first', { a: '1\n' });
  await git('branch', 'develop');
  await git('tag', 'v1');
  await write({ a: 'unfinished\n' });
  await git('stash', '-q');
});

let engineers: TestRepository;
let worktree: string;
beforeEach(async () => {
  engineers = await newEngineers();
  worktree = join(newTestFolder(), 'fix');
  await engineers.git('worktree', 'add', '-q', '-b', 'kelvo/fix', worktree);
});

/**
 * Reaches whichever repository the worktree's `.git` file names at that moment: the run's between
 * creating and closing, the engineer's before and after. The same call can therefore stand for
 * either of them, depending on where it is in a test.
 */
const git = (...args: string[]) => testGit(worktree, args);

async function commit(message: string, content: string): Promise<void> {
  await writeFile(join(worktree, 'a'), content);
  await git('commit', '-qam', message);
}

/**
 * Prints one line for each commit that a ref or HEAD points to, with all its names before the
 * colon. Refs on the same commit share a line, so a branch that moves changes two lines.
 */
const refs = () => engineers.git('log', '--no-walk', '--all', '--format=%D: %s');

test('the engineer’s repository gets a run’s commits and no other change', async () => {
  await createRunRepository(worktree);
  // The engineer's stash is not among the borrowed refs, so a run can't pop or drop it.
  expect(await git('stash', 'list')).toBe('');
  await commit('fixed', '2\n');
  await createCommitSharer(worktree)();
  expect(await refs()).toContain('kelvo/fix: fixed');
  await git('checkout', '-q', 'develop');
  await commit('elsewhere', '3\n');
  await git('checkout', '-q', 'kelvo/fix');
  await git('tag', '-d', 'v1');
  await git('branch', '-D', 'main');
  // From here on, git in the run's repository shows `develop`'s content, `3`, for the commit
  // `fixed`. The later `show` must print `2`, so the replacement must not reach the engineer.
  await git('replace', 'HEAD', 'develop');
  // Git could take this file for a commit.
  await writeFile(join(worktree, 'HEAD'), 'not committed');
  await git('add', 'HEAD');
  await engineers.commit('meanwhile', { b: '' });
  // Prunes at once whatever no ref of the engineer reaches, while the run still borrows objects
  // from there.
  await engineers.git('gc', '-q', '--prune=now');
  await closeRunRepository(worktree);

  // The deleted tag and branch are still there, and the run's `develop` arrives beside the
  // engineer's, under the session's name. The empty string comes from the last line break, and `.`
  // sorts before `:`.
  expect((await refs()).split('\n').toSorted()).toEqual([
    '',
    'HEAD -> main: meanwhile',
    'kelvo/fix.develop: elsewhere',
    'kelvo/fix: fixed',
    'refs/stash: WIP on main: ' + (await engineers.git('log', '-1', '--format=%h %s', 'v1')).trim(),
    'tag: v1, develop: first',
  ]);
  expect(await engineers.git('show', 'kelvo/fix:a')).toBe('2\n');
  expect(await git('status', '--porcelain', '-b')).toBe('## kelvo/fix\nA  HEAD\n');
  // Works only if the engineer's git knows the worktree as its own again. `--force` is needed
  // because of the staged file.
  await engineers.git('worktree', 'remove', '--force', worktree);
});

test('all stashes of a run are kept, and not only the newest', async () => {
  await createRunRepository(worktree);
  // `1` without a line break already differs from the committed `1\n`, so the first round has
  // something to stash too. Git keeps a ref only for the newest stash, and the older ones are just
  // in its log.
  for (const content of ['1', '2', '3']) {
    await writeFile(join(worktree, 'a'), content);
    await git('stash', '-q');
  }
  await closeRunRepository(worktree);
  const list = ['for-each-ref', '--format=%(refname)', 'refs/heads/kelvo/fix.stash*'];
  const stashes = (await git(...list)).trim().split('\n');
  const contents = await Promise.all(stashes.map((stash) => git('show', `${stash}:a`)));
  expect(contents.toSorted()).toEqual(['1', '2', '3']);
});

test('the engineer’s commits on the session’s branches are kept, whatever a run does to those branches', async () => {
  await createRunRepository(worktree);
  await git('checkout', '-q', '-b', 'other');
  await commit('first run', '2\n');
  await git('checkout', '-q', 'kelvo/fix');
  await closeRunRepository(worktree);
  await commit('reviewed', '3\n');

  const { gitCommonDir = '' } = await createRunRepository(worktree);
  await git('commit', '-q', '--amend', '-m', 'rewritten');
  // The first run's `other` came back as `kelvo/fix.other`. The run now moves that branch off its
  // old commit, while the engineer adds one to it in their own repository.
  await git('branch', '-f', 'kelvo/fix.other', 'HEAD');
  await engineers.git('checkout', '-q', 'kelvo/fix.other');
  await engineers.commit('meanwhile', { b: '' });
  await engineers.git('checkout', '-q', 'main');
  // A branch whose commit doesn't exist. It must not keep the other branches from being shared.
  await writeFile(join(gitCommonDir, 'refs/heads/broken'), `${'1'.repeat(40)}\n`);
  await createCommitSharer(worktree)();
  await git('commit', '-q', '--amend', '-m', 'rewritten again');
  // What a command does that fetches without the history.
  await git('fetch', '-q', '--depth=1', `file://${engineers.folder}`, 'kelvo/fix.other');
  // Git takes the commits in this file to have no parents, so the run's repository no longer shows
  // how its history is connected to the engineer's.
  await writeFile(join(gitCommonDir, 'shallow'), await git('rev-parse', 'HEAD'));
  await closeRunRepository(worktree);
  // The part after `was-` varies, so it is cut off before comparing. Only commits that the
  // engineer made get such a branch: `rewritten` was the run's own, and amending it leaves none
  // behind.
  const kept = (await refs()).replaceAll(/was-\w+/g, 'was').split('\n');
  expect(kept.filter((line) => line.startsWith('kelvo/')).toSorted()).toEqual([
    'kelvo/fix.other.was: meanwhile',
    'kelvo/fix.other: rewritten',
    'kelvo/fix.was: reviewed',
    'kelvo/fix: rewritten again',
  ]);
});

test('a commit that the engineer has begun is finished before a run takes the worktree', async () => {
  await writeFile(join(worktree, 'a'), '2\n');
  const open = join(newTestFolder(), 'open');
  // Git appends the path of the message file to this command, so the open `>` at its end writes
  // `begun` there. The commit holds `index.lock` for the 0.2 seconds of sleep, well within the 20
  // tries of 50 ms that taking the worktree waits.
  const editor = `touch '${open}'; sleep 0.2; echo begun >`;
  const committed = git('-c', `core.editor=${editor}`, 'commit', '-qa');
  await vi.waitFor(() => expect(existsSync(open)).toBe(true));
  await createRunRepository(worktree);
  await committed;
  expect(await git('log', '-1', '--format=%s')).toBe('begun\n');
  await closeRunRepository(worktree);
  // Fails if a lock was left in the engineer's folder.
  await commit('next', '3\n');
});

test('a commit that a run takes back is gone, even if the engineer’s repository already had it', async () => {
  await createRunRepository(worktree);
  await commit('secret', '2\n');
  await createCommitSharer(worktree)();
  expect(await refs()).toContain('kelvo/fix: secret');
  await git('reset', '-q', '--hard', 'HEAD~1');
  await closeRunRepository(worktree);
  expect(await git('status', '--porcelain', '-b')).toBe('## kelvo/fix\n');
  expect(await refs()).not.toContain('secret');
});

test('a branch that the engineer creates while the commits are being fetched is kept', async () => {
  const { gitCommonDir = '' } = await createRunRepository(worktree);
  const { seen } = await fetchCommits(worktree, gitCommonDir);
  // The worktree still belongs to the run's repository, so the branch appears there after
  // `fetchCommits` has read the refs. `seen` lets the second fetch tell it from those already
  // handled.
  await git('branch', 'kelvo/fix.late');
  await fetchLateRefs(worktree, gitCommonDir, seen);
  expect(await refs()).toContain('kelvo/fix.late');
});

test('a branch stays checked out, even if JavaScript would find two lines in its name', async () => {
  await createRunRepository(worktree);
  // For JavaScript's regular expressions U+2028 ends a line, so `.` stops there without the `s`
  // flag. For git it is a character like others.
  await git('checkout', '-q', '-b', 'kelvo/fix\u{2028}again');
  await commit('again', '2\n');
  await closeRunRepository(worktree);
  expect(await git('log', '-1', '--format=%s')).toBe('again\n');
});

test('a worktree is given back even if its last commit has become unreadable', async () => {
  const head = (await git('rev-parse', 'HEAD')).trim();
  await createRunRepository(worktree);
  // A commit that is replaced by itself sends git round in circles until it gives up, so neither
  // repository can read HEAD. The engineer's replacement has to go again before the log can be
  // checked.
  for (const each of [git, engineers.git]) {
    await each('update-ref', `refs/replace/${head}`, head);
  }
  await closeRunRepository(worktree);
  await engineers.git('update-ref', '-d', `refs/replace/${head}`);
  expect(await git('log', '-1', '--format=%s')).toBe('first\n');
  expect(await git('rev-parse', '--git-dir')).not.toContain('kelvo/git');
});

test('new tags arrive, unless the engineer’s git would take them for something else', async () => {
  await createRunRepository(worktree);
  await commit('release', '2\n');
  await git('tag', '-f', 'v1');
  await git('tag', '-m', 'notes', 'v2-notes');
  // Twenty digits of an existing commit's name, which git could take for that commit. `20240101`
  // also consists of hexadecimal digits, but is expected to arrive.
  const commitName = (await git('rev-parse', '--short=20', 'develop')).trim();
  for (const tag of ['v2', '20240101', 'main', 'kelvo/fix', 'HEAD', commitName]) {
    await git('update-ref', `refs/tags/${tag}`, 'refs/heads/kelvo/fix');
  }
  await closeRunRepository(worktree);
  const tags = (
    await engineers.git('tag', '--format=%(refname:strip=2) %(*subject)%(subject)')
  ).split('\n');
  // `v1` stays where the engineer has it, although the run moved its own. For an annotated tag the
  // format joins the commit's subject and the tag's, hence `releasenotes`.
  expect(tags).toEqual(['20240101 release', 'v1 first', 'v2 release', 'v2-notes releasenotes', '']);
});

// The last column lists the parents that the finished commit must have. Only a merge has two, and
// it would have one if the record of the other side got lost on the way back. Reverting the first
// commit deletes `a`, which `ours` has changed, and so conflicts as well.
test.each([
  ['merge', ['merge', 'other'], ['ours', 'theirs']],
  ['cherry-pick', ['cherry-pick', 'other', 'later'], ['ours']],
  ['revert', ['revert', '--no-edit', 'develop~0'], ['ours']],
])('the engineer can finish a %s that a run left halfway', async (_what, command, parents) => {
  await createRunRepository(worktree);
  await git('checkout', '-q', '-b', 'other', 'develop');
  await writeFile(join(worktree, 'new'), 'new\n');
  await git('add', 'new');
  await commit('theirs', 'theirs\n');
  await git('checkout', '-q', '-b', 'later');
  await git('commit', '-q', '--allow-empty', '-m', 'later');
  await git('checkout', '-q', 'kelvo/fix');
  await commit('ours', 'ours\n');
  await expect(git(...command)).rejects.toThrow();
  const status = await git('status', '--porcelain');
  expect(status).toMatch(/^(UU|UD|DU) a$/m);
  // Only the run's repository knows these.
  await git('branch', '-D', 'other', 'later');
  await closeRunRepository(worktree);

  expect(await git('status', '--porcelain')).toBe(status);
  // The conflict must still be recorded in the index, or git would commit the file with its
  // conflict markers.
  await expect(git('commit', '--no-edit')).rejects.toThrow(/unmerged/);
  await commit('finished', 'both\n');
  expect((await git('show', '-s', '--format=%s', 'HEAD^@')).trim().split('\n')).toEqual(parents);
});

test('a rebase that a run left halfway is taken back, and nothing gets lost or runs', async () => {
  await createRunRepository(worktree);
  await git('checkout', '-q', '-b', 'other', 'develop');
  await commit('theirs', 'theirs\n');
  await git('checkout', '-q', 'kelvo/fix');
  await commit('ours', 'ours\n');
  await writeFile(join(worktree, 'a'), 'unfinished\n');
  const ran = join(worktree, '..', 'ran');
  // Puts `unfinished` into the autostash, stops at the conflict and leaves the `touch` step
  // waiting. Continuing this rebase in the engineer's repository would run a command of the run
  // there.
  await expect(git('rebase', '--autostash', 'other', '-x', `touch ${ran}`)).rejects.toThrow();
  await writeFile(join(worktree, 'a'), 'half resolved\n');
  await writeFile(join(worktree, 'notes'), '');
  const note = await closeRunRepository(worktree);

  expect(await git('status', '--porcelain', '-b')).toBe('## kelvo/fix\n M a\n?? notes\n');
  expect(await readFile(join(worktree, 'a'), 'utf8')).toBe('unfinished\n');
  expect(await git('log', '-1', '--format=%s')).toBe('ours\n');
  // The note ends with the name of the branch that keeps the half-resolved files. The lookahead
  // leaves out the full stop.
  const [kept = ''] = /kelvo\/\S+(?=\.$)/.exec(note ?? '') ?? [];
  expect(await engineers.git('show', `${kept}:a`)).toBe('half resolved\n');
  await expect(git('rebase', '--continue')).rejects.toThrow(/[Nn]o rebase/);
  expect(existsSync(ran)).toBe(false);
});

test('in a new project too, no steps of a rebase are left, even if the run was cut off', async () => {
  // This is the main checkout and not a linked worktree, so the run gets no separate repository
  // and its rebase is left in the engineer's own.
  await createRunRepository(engineers.folder);
  await engineers.commit('second', { a: '2\n' });
  const ran = join(newTestFolder(), 'ran');
  // `false` stops the rebase after the commit is picked, with `touch` as the next step.
  const steps = ['-x', 'false', '-x', `touch ${ran}`, 'HEAD^'];
  await expect(engineers.git('rebase', ...steps)).rejects.toThrow();
  // HEAD is on a branch again, but the files of the rebase remain, so HEAD doesn't tell that one
  // is under way.
  await engineers.git('checkout', '-q', 'main');
  await closeRunRepository(engineers.folder);
  await expect(engineers.git('rebase', '--continue')).rejects.toThrow(/[Nn]o rebase/);
  expect(existsSync(ran)).toBe(false);
});

test('a run can resolve the conflicts of a rebase that the engineer began', async () => {
  await commit('ours', 'ours\n');
  await engineers.commit('theirs', { a: 'theirs\n' });
  await expect(git('rebase', 'main')).rejects.toThrow();
  await createRunRepository(worktree);
  await writeFile(join(worktree, 'a'), 'both\n');
  await git('add', 'a');
  // No note, because this rebase was there before the run and must not be taken back.
  expect(await closeRunRepository(worktree)).toBeUndefined();
  await git('-c', 'core.editor=true', 'rebase', '--continue');
  expect(await git('log', '-2', '--format=%D: %s')).toBe('HEAD -> kelvo/fix: ours\nmain: theirs\n');
});

test('while a run waits, the worktree is the engineer’s, and then the run goes on from there', async () => {
  const { gitCommonDir = '' } = await createRunRepository(worktree);
  await commit('stashed', '2\n');
  await writeFile(join(worktree, 'a'), 'for later\n');
  await git('stash', '-q');
  await git('update-ref', 'refs/remotes/origin/main', 'HEAD');
  await git('checkout', '-q', '-b', 'topic');
  await commit('of the run', '3\n');
  await pauseRunRepository(worktree);

  expect(await git('rev-parse', '--git-common-dir')).toBe(`${engineers.folder}/.git\n`);
  await commit('reviewed', '4\n');
  await engineers.commit('meanwhile', { b: '' });
  // A process that the engineer started earlier.
  const late = testGit(worktree, ['--git-dir', gitCommonDir, 'commit', '-qam', 'lost']);
  // The run's repository stays locked during the pause. A commit made there now would be missing
  // from the worktree that the engineer sees.
  await expect(late).rejects.toThrow(/\.lock/);

  await continueRunRepository(worktree);
  // The engineer had this branch as `kelvo/fix.topic`, and the run finds it under its own name,
  // with the engineer's commit on top.
  expect(await git('status', '--porcelain', '-b')).toBe('## topic\n');
  expect(await git('log', '-3', '--format=%s')).toBe('reviewed\nof the run\nstashed\n');
  await createCommitSharer(worktree)();
  await git('rebase', '-q', 'main');
  expect(await git('log', '-4', '--format=%s')).toContain('stashed\nmeanwhile\n');
  // Remote branches and the stash are the run's own and outlast the pause.
  expect(await git('log', '-1', '--format=%s', 'origin/main')).toBe('stashed\n');
  await git('checkout', '-q', 'kelvo/fix');
  await git('stash', 'pop', '-q');
  await closeRunRepository(worktree);
  expect(await git('status', '--porcelain', '-b')).toBe('## kelvo/fix\n M a\n');
  expect(await refs()).toContain('kelvo/fix.topic: reviewed');
  // The rebase rewrote the engineer's `reviewed`, so the commit they made is kept next to the new
  // one.
  expect(await refs()).toMatch(/kelvo\/fix\.topic\.was-\w+: reviewed/);
  expect(existsSync(gitCommonDir)).toBe(false);
});

test('commits of a killed program are kept, even if commands have broken its repository', async () => {
  await createRunRepository(worktree);
  await commit('first run', '2\n');
  // The first run was never closed, as after a kill. Creating the next one hands over its commits
  // first.
  const { gitCommonDir = '' } = await createRunRepository(worktree);
  expect(await refs()).toContain('kelvo/fix: first run');
  // Whoever opens a pipe without a writer waits forever, so these have to be gone before git reads
  // the folder.
  for (const path of ['refs/heads/pipe', 'objects/info/packs', 'MERGE_MSG']) {
    await runProgram('mkfifo', [join(gitCommonDir, path)], { timeoutMs: 60_000 });
  }
  await commit('second run', '3\n');
  await createRunRepository(worktree);
  expect(await refs()).toContain('kelvo/fix: second run');
  // Without HEAD, git doesn't take the folder for a repository, and the worktree must come back
  // even so.
  await rm(join(gitCommonDir, 'HEAD'));
  await closeRunRepository(worktree);
  expect(await git('status', '--porcelain', '-b')).toBe('## kelvo/fix\n');
});

test('commits of a killed program are kept, even if the engineer has moved and repaired everything', async () => {
  await createRunRepository(worktree);
  await commit('run', '2\n');
  const moved = join(newTestFolder(), 'moved');
  await rename(engineers.folder, moved);
  await testGit(moved, ['worktree', 'repair']);
  // Points the worktree at the engineer's repository again, without the run's commits. The run's
  // folder has moved along, because it lies inside the engineer's git folder.
  await testGit(moved, ['worktree', 'repair', worktree]);
  await closeRunRepository(worktree);
  expect(await git('log', '-1', '--format=%D: %s')).toBe('HEAD -> kelvo/fix: run\n');
  expect(await git('status', '--porcelain')).toBe('');
});

test('large files that git stores only by name are kept too', async () => {
  const { gitCommonDir = '' } = await createRunRepository(worktree);
  const name = createHash('sha256').update('large').digest('hex');
  // The name of other content. Both files lie in the same folder, so only a check of the content
  // against the name can tell them apart.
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

// The folders are functions because this table is read before `beforeEach` has set the variables.
test.each([
  ['a worktree', () => worktree],
  ['a new project', () => engineers.folder],
])(
  'in %s, a commit that stands for millions of files is taken back, but not the work before it',
  async (_where, folderOf) => {
    const root = folderOf();
    const run = (args: string[]) => testGit(root, args);
    await createRunRepository(root);
    await writeFile(join(root, 'a'), 'done\n');
    await run(['commit', '-qam', 'work']);
    let entry = `100644 blob ${(await run(['rev-parse', 'HEAD:a'])).trim()}`;
    // Each level lists the entry below it ten times, so seven levels make 10^7 files out of one
    // blob and seven trees.
    for (let level = 0; level < 7; level += 1) {
      const names = Array.from({ length: 10 }, (_, name) => `${entry}\t${name}\n`);
      entry = `040000 tree ${(await gitOutput(root, ['mktree'], { input: names.join('') })).trim()}`;
    }
    const [, , tree = ''] = entry.split(' ');
    const huge = await run(['commit-tree', tree, '-p', 'HEAD', '-m', 'huge']);
    // Moves the branch without checking anything out, so index and files still match `work`.
    await run(['update-ref', 'HEAD', huge.trim()]);
    expect(await closeRunRepository(root)).toMatch(/far too large/);
    expect(await run(['log', '-1', '--format=%s'])).toBe('work\n');
    expect(await run(['status', '--porcelain'])).toBe('');
  },
);

test('a merge whose message is far too long is left out, and said so', async () => {
  const { gitCommonDir = '' } = await createRunRepository(worktree);
  await writeFile(join(gitCommonDir, 'MERGE_MSG'), '');
  // Gives the file a length of 10^12 bytes without writing them. Reading it whole would exhaust
  // the memory.
  await truncate(join(gitCommonDir, 'MERGE_MSG'), 10 ** 12);
  expect(await closeRunRepository(worktree)).toMatch(/no merge is in progress/);
});
