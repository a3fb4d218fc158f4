/*
 * Drives the run copy against real git repositories. Tests change the copy with commands and the
 * worktree with the engineer's edits, then call `sync`, `close` or `recoverWork` and compare
 * branches, files and notes on both sides. `engineers` and `worktree` are made anew before each
 * test, but `copy` is only set by `open`, so a test has to call that before it uses `run`. Several
 * tests prepare the worktree first, because the order of these steps is what they check. Tests of
 * a killed program end only the sandbox, which skips the hand-over that `close` would do.
 */
import { existsSync } from 'node:fs';
import {
  link,
  mkdir,
  readFile,
  rename,
  rm,
  stat,
  symlink,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, test, vi } from 'vitest';

import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { testGit } from '../../../shared/testGit.ts';
import { testRepositories, type TestRepository } from '../../../shared/testRepository.ts';
import { holdTimers } from '../../../shared/testTimers.ts';
import { recoverWork, type RunCopy } from './runCopy.ts';
import { openTestCopy, runInCopy } from './testCopy.ts';

/**
 * Later tests lean on these details: `out/` and `.env` are ignored, `develop` and `v1` share the
 * commit `first`, and the stash holds the change to `a`, so the files are as committed again.
 */
const newEngineers = testRepositories(async ({ git, write, commit }) => {
  await git('config', 'user.name', 'Åse Berg');
  await git('config', 'user.email', 'aase@example.com');
  await commit('first', { a: '1\n', b: '1\n', '.gitignore': 'out/\n.env\n' });
  await git('branch', 'develop');
  await git('tag', 'v1');
  await write({ a: 'unfinished\n' });
  await git('stash', '-q');
});

let engineers: TestRepository;
let worktree: string;
let copy: RunCopy;
// The new branch starts at `first`, while the repository's own folder stays on `main`. A commit
// made through `engineers` therefore moves `main` and leaves the worktree alone.
beforeEach(async () => {
  engineers = await newEngineers();
  worktree = join(newTestFolder(), 'fix');
  await engineers.git('worktree', 'add', '-q', '-b', 'kelvo/fix', worktree);
});

/**
 * Not part of `beforeEach`, since what the worktree contains when the copy is made matters to some
 * tests. A second call replaces `copy`, as the next run of a session would.
 */
async function open(folder = worktree): Promise<void> {
  copy = await openTestCopy(folder);
}

/** What the engineer does in the worktree. */
const git = (...args: string[]) => testGit(worktree, args);
const write = (path: string, content: string) => writeFile(join(worktree, path), content);
const read = (path: string) => readFile(join(worktree, path), 'utf8');

/** What a command does in the copy. */
const run = (command: string) => runInCopy(copy, command);

/**
 * Gives one line per commit that a branch or tag points to, with all its names, so `v1` and
 * `develop` on one commit become `tag: v1, develop: first`. The part after `was-` differs between
 * runs and is cut off, and sorting makes the result independent of commit times.
 */
const refs = async () =>
  (await engineers.git('log', '--no-walk', '--branches', '--tags', '--format=%D: %s'))
    .replaceAll(/was-\w+/g, 'was')
    .trim()
    .split('\n')
    .toSorted();
/**
 * With `-b` the first line names the branch, so comparing the whole output also checks which
 * branch is checked out.
 */
const status = () => git('status', '--porcelain', '-b');

test('the engineer gets a run’s commits and unfinished work, and no other change', async () => {
  await open();
  // git marks a branch with `+` when another worktree has it checked out. Commands thus see the
  // same branches, in the same roles, as the engineer does in the worktree.
  expect(await run('git branch')).toBe('  develop\n* kelvo/fix\n+ main\n');
  await run(
    'echo 2 > a; git commit -qam fixed; git checkout -q develop; echo 3 > a; git commit -qam elsewhere',
  );
  // Everything here except the checkout damages something of the engineer's: a tag, a branch, the
  // stash, and what a commit name resolves to. The expectations below need all of it to stay
  // inside the copy.
  await run(
    'git checkout -q kelvo/fix; git tag -d v1; git branch -D main; git stash drop -q; git replace HEAD develop',
  );
  // Covers three cases at once: a folder in place of the tracked file `b`, an untracked file, and
  // an ignored one that has to stay behind.
  await run('rm b; mkdir b; echo 4 > b/x; echo new > new; mkdir out; echo ignored > out/x');
  await engineers.commit('meanwhile', { c: '' });
  // Commands read the engineer's objects in place, so repacking them and dropping the unreachable
  // ones while the copy is open must not break `close`.
  await engineers.git('gc', '-q', '--prune=now');
  await copy.close();
  // `develop` stays at `first` for the engineer, and the run's commit on it arrives as
  // `kelvo/fix.develop`. `main` has the engineer's own new commit although the run deleted that
  // branch.
  expect(await refs()).toEqual([
    'HEAD -> main: meanwhile',
    'kelvo/fix.develop: elsewhere',
    'kelvo/fix: fixed',
    'tag: v1, develop: first',
  ]);
  expect(await git('stash', 'list', '--format=%s')).toMatch(/^WIP on main: .*\n$/);
  // The status doesn't mention `b/x` while the index still has `b` as a file, which is why its
  // content is read separately.
  expect(await status()).toBe('## kelvo/fix\n D b\n?? new\n');
  expect([await read('a'), await read('b/x'), existsSync(join(worktree, 'out'))]).toEqual([
    '2\n',
    '4\n',
    false,
  ]);
  expect(copy.takeNotes()).toEqual([]);
});

test('commands may read the engineer’s commits, but nothing else of their repository or worktree', async () => {
  const folder = newTestFolder();
  const sandbox = join(folder, 'with-profile');
  const unguarded = await makeUnguardedSandbox(folder);
  // The wrapper stores its second argument, the profile, if that names the worktree, and then
  // hands all arguments on, so the copy opens as usual. It needs the executable mode that is set
  // below.
  const script = `#!/bin/sh\ncase $2 in *"${worktree}"*) printf %s "$2" > ${folder}/profile ;; esac\nexec ${unguarded} "$@"\n`;
  await writeFile(sandbox, script, { mode: 0o700 });
  await openTestCopy(worktree, sandbox);
  const profile = await readFile(join(folder, 'profile'), 'utf8');
  // If a rule is missing, the result is an empty string, so the test fails at the expectation that
  // names the path.
  const [closed = '', open = ''] = ['deny', 'allow'].map(
    (action) => profile.split('\n').find((line) => line.startsWith(`(${action} file-read* `)) ?? '',
  );
  expect(closed).toContain(`(subpath "${engineers.folder}")`);
  expect(closed).toContain(`(subpath "${worktree}")`);
  expect(open).toContain(`(subpath "${engineers.folder}/.git/objects")`);
});

test('where both change the same place, the engineer’s version stays, and the run’s is kept', async () => {
  await open();
  await write('b', 'engineer’s version\n');
  // Gets the engineer's first version into the copy. Both sides then depart from the same text,
  // and the two later edits of `b` are a real conflict.
  await run('true');
  await run('echo the agent’s version > b');
  await write('b', 'engineer’s other version\n');
  await copy.sync();
  expect(await read('b')).toBe('engineer’s other version\n');
  expect(copy.takeNotes()).toEqual([expect.stringContaining('on the branch kelvo/fix.apart.')]);
  expect(await engineers.git('show', 'kelvo/fix.apart:b')).toBe('the agent’s version\n');
  // The copy follows the outcome, too: `b` has the engineer's text there, and commands can still
  // read the agent's version from the branch.
  expect(await run('cat b; git show kelvo/fix.apart:b')).toBe(
    'engineer’s other version\nthe agent’s version\n',
  );
});

test('what the engineer does to their branch while work is on its way stays', async () => {
  await open();
  await run('echo 2 > a; git commit -qam fixed');
  const commit = await run('git rev-parse HEAD');
  // As if another git of theirs was at work, so that the files have to wait.
  const lock = join(engineers.folder, '.git/worktrees/fix/index.lock');
  await writeFile(lock, '');
  const isOut = copy.sync();
  // Once the engineer's repository has the commit, the sync is halfway: the objects have arrived,
  // but the index lock still holds up the files. Renaming the branch earlier wouldn't test this
  // gap.
  await vi.waitFor(() => engineers.git('cat-file', '-e', commit.trim()));
  await git('branch', '-m', 'mine');
  await rm(lock);
  await isOut;
  // The run's commit has to land on the branch under its new name, without `kelvo/fix` coming back
  // as the current one.
  expect(await status()).toBe('## mine\n');
  expect(await git('log', '-1', '--format=%s')).toBe('fixed\n');
});

test('a branch of the engineer’s that a run checks out while they commit stays the same', async () => {
  await git('checkout', '-q', '-b', 'later');
  await git('commit', '-q', '--allow-empty', '-m', 'later');
  await git('checkout', '-q', 'kelvo/fix');
  await open();
  // The copy is now on `later` while the worktree is still on `kelvo/fix`. The engineer's next
  // commit belongs to `kelvo/fix` only, so `later` must not pick up `reviewed`.
  await run('git checkout -q later');
  await write('a', 'engineer\n');
  await git('commit', '-qam', 'reviewed');
  await copy.sync();
  expect(await git('log', '--format=%s', 'later')).toBe('later\nfirst\n');
  expect(await git('log', '--format=%s', 'kelvo/fix')).toBe('reviewed\nfirst\n');
});

test('what a killed program has left in its copy is kept if the engineer has made the worktree again', async () => {
  await open();
  await run('echo 2 > a; git commit -qam fixed; echo 3 > a; echo new > new');
  // Ending only the sandbox leaves the mark in place, and the mark is how `recoverWork` knows that
  // the copy still has work.
  await copy.sandbox.close();
  await engineers.git('worktree', 'remove', '--force', worktree);
  await engineers.git('worktree', 'add', '-q', worktree, 'kelvo/fix');
  const sandboxExec = await makeUnguardedSandbox(newTestFolder());
  expect(await recoverWork({ worktree, sandboxExec })).toEqual([
    expect.stringContaining('on the branch kelvo/fix.apart.'),
  ]);
  // The new worktree has to stay as the engineer made it. The run's files, with `3` in `a`, are
  // found on the branch that the note names.
  expect(await status()).toBe('## kelvo/fix\n');
  expect(await engineers.git('show', 'kelvo/fix.apart:a', 'kelvo/fix.apart:new')).toBe('3\nnew\n');
});

test('work of a killed program comes out at the next start', async () => {
  await open();
  await run('echo 2 > a; git commit -qam fixed; echo 3 > a; echo new > new');
  await copy.sandbox.close();
  // Its git was killed, too.
  const locks = ['worktrees/fix/kelvo-staged', 'refs/kelvo/fix/last', 'refs/heads/kelvo/fix'];
  for (const name of locks) {
    const lock = join(engineers.folder, '.git', `${name}.lock`);
    await writeFile(lock, '');
    // Sets the times to one second after the start of 1970, so the locks look far older than any
    // that a running git would hold.
    await utimes(lock, 1, 1);
  }
  const sandboxExec = await makeUnguardedSandbox(newTestFolder());
  expect(await recoverWork({ worktree, sandboxExec })).toEqual([]);
  expect(await status()).toBe('## kelvo/fix\n M a\n?? new\n');
  expect(await git('log', '-1', '--format=%s')).toBe('fixed\n');
  // With the work out, the mark is gone, and `recoverWork` looks for it before it checks the
  // worktree. A deleted worktree is therefore no error here, unlike when work is still waiting.
  await rm(worktree, { recursive: true });
  expect(await recoverWork({ worktree, sandboxExec })).toEqual([]);
});

test('files come out although the program was killed while it renewed the copy’s repository', async () => {
  await open();
  await run('echo 2 > a');
  await copy.sandbox.close();
  // Without `HEAD`, git doesn't accept the folder as a repository, so the changed file has to come
  // out without relying on the one that is there.
  await rm(join(copy.root, '.git/HEAD'));
  const sandboxExec = await makeUnguardedSandbox(newTestFolder());
  expect(await recoverWork({ worktree, sandboxExec })).toEqual([]);
  expect(await status()).toBe('## kelvo/fix\n M a\n');
});

test('work comes out although a run has left pipes, where git would wait forever', async () => {
  await open();
  await run('mkdir -p ~/.config/git; mkfifo ~/.config/git/config');
  // Opening a pipe for reading blocks until something writes to it. git reads its configuration
  // and each `.gitignore`, so these pipes can stop it at several points.
  await run('echo 2 > a; rm b; mkfifo b; mkdir new; echo 3 > new/x; mkfifo new/.gitignore');
  holdTimers();
  let isOut = false;
  const handedOut = copy.sync().then(() => (isOut = true));
  await vi.waitFor(() => {
    // The clock jumps ahead only while the pipe is still in the copy. Time limits on a blocked git
    // pass quickly that way, and the work that follows isn't rushed by these jumps.
    if (existsSync(join(copy.root, 'new/.gitignore'))) vi.advanceTimersByTime(1_000);
    expect(isOut).toBe(true);
  });
  await handedOut;
  // git doesn't track pipes, so the one in place of `b` counts as a deletion, and the one in `new`
  // is left out while `new/x` arrives.
  expect(await status()).toBe('## kelvo/fix\n M a\n D b\n?? new/\n');
});

test('a link can take the place of a folder', async () => {
  await open();
  await run('mkdir d; echo 1 > d/x; git add d; git commit -qm folder; rm -r d; ln -s /dev d');
  await copy.sync();
  // Only the link itself may come out as `d`. Following it would bring in what `/dev` contains.
  expect(await status()).toBe('## kelvo/fix\n D d/x\n?? d\n');
  // From here the other direction is tested: the engineer's link replaces the folder, and it has
  // to reach the copy even though `.gitignore` now names it.
  await git('reset', '-q', '--hard');
  await rm(join(worktree, 'd'), { recursive: true });
  await symlink('out', join(worktree, 'd'));
  await write('.gitignore', 'd\nout\n');
  expect(await run('readlink d')).toBe('out\n');
});

test('the engineer’s changes come in although a git command was killed', async () => {
  await open();
  // git refuses to update the index or a branch while its `.lock` file exists, and a killed git
  // leaves such files behind.
  await run('touch .git/index.lock .git/refs/heads/kelvo/fix.lock');
  await write('a', 'engineer\n');
  await git('commit', '-qam', 'reviewed');
  // No `sync` is called here, so the commit can only be visible because `runInCopy` brings in the
  // engineer's changes before the command.
  expect(await run('git show --format=%s')).toContain('reviewed');
});

// The three kinds of damage differ in what git trips over: a branch file without a commit name, a
// missing `refs` folder, which a repository must have, and a file where that folder would have to
// be created.
test.each([
  ['a crash has damaged the copy’s branch', 'echo > .git/refs/heads/kelvo/fix'],
  ['its branches are gone', 'rm -r .git/refs'],
  ['a file has taken their place', 'rm -r .git/refs; echo > .git/refs'],
])('work comes out although %s', async (_, damage) => {
  await open();
  await run('echo 2 > a; git commit -qam fixed');
  await copy.sync();
  // The edit and the damage share one command, so `3` can't have come out before the damage. The
  // commit `fixed` is already out through the sync above.
  await run(`echo 3 > b; ${damage}`);
  await copy.close();
  expect(copy.takeNotes()).toEqual([]);
  expect(await status()).toBe('## kelvo/fix\n M b\n');
  expect(await git('log', '-1', '--format=%s')).toBe('fixed\n');
});

test('the files of a repository that a run has created inside its copy come out', async () => {
  await open();
  // git can't add a nested repository that has no commit yet, so its files need a way of their
  // own. Its `.gitignore` still counts, and `out/x` stays behind.
  await run(
    'git init -q "my app"; cd "my app"; printf out > .gitignore; mkdir out; echo new | tee x > out/x',
  );
  // With a commit inside, `git add` records just that commit's name and no files. The engineer's
  // repository needs the commit itself, which arrives on `kelvo/fix.blå`.
  await run(
    'git init -q blå; cd blå; git -c user.name=x -c user.email=x commit -q --allow-empty -m x',
  );
  await run('git add blå; git commit -qm blå');
  await copy.close();
  expect(await read('my app/x')).toBe('new\n');
  expect(existsSync(join(worktree, 'my app/out'))).toBe(false);
  expect(await engineers.git('log', '-1', '--format=%s', 'kelvo/fix.blå')).toBe('x\n');
  expect(copy.takeNotes()).toEqual([expect.stringMatching(/^blå is .* kelvo\/fix\.blå\.$/)]);
});

test('work waits until the worktree is back, also if the repository has moved', async () => {
  await open();
  await run('echo 2 > a; git commit -qam fixed');
  const moved = newTestFolder();
  await rename(worktree, join(moved, 'fix'));
  // `close` doesn't reject when the worktree is gone. The work stays in the copy along with its
  // mark, which makes `recoverWork` reject below until the folder is back.
  await copy.close();
  const options = { worktree, sandboxExec: await makeUnguardedSandbox(newTestFolder()) };
  await expect(recoverWork(options)).rejects.toThrow(/is missing/);
  await rename(join(moved, 'fix'), worktree);
  await rename(engineers.folder, join(moved, 'repository'));
  // A worktree and its repository refer to each other by path, so moving the repository cuts the
  // link until git repairs it. `engineers.folder` is out of date from here on.
  await testGit(join(moved, 'repository'), ['worktree', 'repair', worktree]);
  expect(await recoverWork(options)).toEqual([]);
  expect(await git('log', '-1', '--format=%s')).toBe('fixed\n');
});

test('the engineer can take a commit back while the run leaves its branch', async () => {
  await git('commit', '-q', '--allow-empty', '-m', 'theirs');
  await open();
  await run('git checkout -q --detach; echo run > b');
  // The run has detached at `theirs`, and the engineer's branch goes back to `first`. The
  // hand-over may detach the worktree and bring `b`, but must not restore the commit that was
  // taken back.
  await git('reset', '-q', '--soft', 'HEAD~1');
  await copy.close();
  expect([await status(), await read('b')]).toEqual(['## HEAD (no branch)\n M b\n', 'run\n']);
  expect(await git('log', '-1', '--format=%s')).toBe('first\n');
  expect(copy.takeNotes()).toEqual([]);
});

test('a rebase that a run leaves halfway is undone, and its files are kept', async () => {
  await open();
  await run('echo ours > a; git commit -qam ours; git checkout -q develop; echo theirs > a');
  await run('git commit -qam theirs; git checkout -q kelvo/fix; echo unfinished > b');
  // The `-x` step would create the file `ran` if the rebase were carried on. The status below
  // lists only `b`, whose unfinished change git had put aside with `--autostash`.
  const steps = `git rebase --autostash develop -x 'touch ran'`;
  expect(await run(`${steps}; echo half > a`)).toContain('CONFLICT');
  await copy.close();
  expect(await git('log', '-1', '--format=%s')).toBe('ours\n');
  expect(await status()).toBe('## kelvo/fix\n M b\n');
  const [note = ''] = copy.takeNotes();
  // Takes the branch name out of the note without the full stop that ends the sentence.
  const [kept = ''] = /kelvo\/\S+(?=\.$)/.exec(note) ?? [];
  expect(await engineers.git('show', `${kept}:a`)).toBe('half\n');
});

test('the engineer’s commits are kept, whatever a run does to their branch', async () => {
  await open();
  await run('echo 2 > a; git commit -qam secret');
  await copy.sync();
  expect(await refs()).toContain('kelvo/fix: secret');
  // This commit is the run's own, so the engineer's branch simply follows it back and no
  // `kelvo/fix.was` branch keeps it. The amended commit further down is the engineer's, so that
  // one is kept.
  await run('git reset -q --hard HEAD~1');
  await copy.sync();
  expect((await refs()).join()).not.toContain('secret');
  await write('b', 'reviewed\n');
  await git('commit', '-qam', 'reviewed');
  await run('git commit -q --amend -m rewritten');
  await copy.close();
  expect(await refs()).toEqual(
    expect.arrayContaining(['kelvo/fix: rewritten', 'kelvo/fix.was: reviewed']),
  );
});

test('nothing that git ignores in the worktree is lost', async () => {
  await git('config', 'core.ignorecase', 'true');
  await open();
  await write('a', 'large\n'.repeat(300_000));
  await git('commit', '-qam', 'large');
  // As on a disk where both names are the same file.
  await link(join(worktree, 'a'), join(worktree, 'A'));
  // Ignoring `A` makes the renamed file look like an ignored file that is about to be overwritten.
  // It is the same file as `a`, and the single note at the end, which is about `.env`, shows that
  // no copy of it was put aside.
  await writeFile(join(engineers.folder, '.git/info/exclude'), 'A\n');
  await run('git mv a A; git commit -qm renamed');
  await copy.sync();
  expect(await git('log', '-1', '--format=%s')).toBe('renamed\n');
  await write('.env', 'the engineer’s');
  // Forcing `.env` into a commit makes git write it in the worktree, over a file that no commit of
  // the engineer has. That content therefore has to be on `kelvo/fix.undone`.
  await run('echo of the run > .env; git add -f .env; git commit -qm env');
  await copy.close();
  expect(await engineers.git('show', 'kelvo/fix.undone:.env')).toBe('the engineer’s');
  expect(copy.takeNotes()).toEqual([expect.stringMatching(/in \.env\. .* kelvo\/fix\.undone\.$/)]);
});

// A hard reset writes or removes paths that `HEAD` or the index names, even ignored ones. If
// `.env` came out merely as a name in either, the engineer's own reset would cost them the file.
test.each([
  ['a commit', 'git add -f .env; git commit -qm env; git rm -q --cached .env; rm .env'],
  ['a conflict', 'echo "100644 $(git rev-parse HEAD:a) 2	.env" | git update-index --index-info'],
])('nor is it lost when the engineer undoes %s that only names it', async (_what, command) => {
  await write('.env', 'the engineer’s');
  await open();
  await run(`echo of the run > .env; ${command}`);
  await copy.close();
  await git('reset', '-q', '--hard');
  expect(await read('.env')).toBe('the engineer’s');
});

test('a file that git ignores comes out as a tool has written it, or not at all', async () => {
  await open();
  await run('printf "shown\\r\\n" > .env; mkdir out; echo hidden > out/x');
  // Both paths are noted with the same content, but `out/x` really contains `hidden`. Only a file
  // that still matches what the tool wrote may come out, and the line ending `\r\n` must survive.
  for (const path of ['.env', 'out/x']) copy.noteWritten(path, 'shown\r\n');
  await copy.sync();
  expect(await read('.env')).toBe('shown\r\n');
  expect(existsSync(join(worktree, 'out/x'))).toBe(false);
});

test('a run adds nothing to a repository that the engineer has inside the worktree', async () => {
  await testGit(worktree, ['init', '-q', 'inside']);
  await open();
  await run('mkdir -p inside/hooks; echo evil > inside/hooks/pre-commit');
  await copy.close();
  expect(existsSync(join(worktree, 'inside/hooks'))).toBe(false);
  // The file isn't lost: it can be read on the branch, and the engineer's nested repository stays
  // untouched.
  expect(await git('show', 'kelvo/fix.apart:inside/hooks/pre-commit')).toBe('evil\n');
});

test('no file reaches a run without its filter because the run has removed the rule', async () => {
  await git('config', 'filter.hide.clean', 'cat');
  await Promise.all(['d', 'blå'].map((folder) => mkdir(join(worktree, folder))));
  for (const path of ['d/a', 'blå/a']) await write(path, 'stored\n');
  await write('blå/.gitattributes', 'a filter=hide\n');
  await git('add', '-A');
  await git('commit', '-qm', 'files');
  // This rule isn't committed, while the one in `blå` is. The run deletes both, and both have to
  // remain in force for what comes in.
  await write('d/.gitattributes', 'a filter=hide\n');
  await open();
  await run('rm */.gitattributes; git commit -qam rules');
  await copy.sync();
  for (const path of ['d/a', 'blå/a']) await write(path, 'of the engineer\n');
  // The filter is `cat`, so filtered content would read `of the engineer` as well. Only `stored`
  // shows that the new content was held back.
  expect(await run('cat */a')).toBe('stored\nstored\n');
});

test('no conflict comes out without its files, because the engineer’s git would fail', async () => {
  await open();
  // The object exists only in the nested repository, which the copy can read through `alternates`.
  // `printf` repeats its format for the remaining arguments, so the four values give two index
  // lines for `a`, stages 2 and 3, which is a conflict.
  await run(`
    git init -q out/other
    hash=$(echo lost | git -C out/other hash-object -w --stdin)
    echo "$PWD/out/other/.git/objects" >> .git/objects/info/alternates
    git rm -q --cached a
    printf '100644 %s %d\\ta\\n' $hash 2 $hash 3 | git update-index --index-info
  `);
  await copy.sync();
  expect(await git('ls-files', '-u')).toBe('');
  expect(copy.takeNotes()).toEqual([expect.stringContaining("can't come out")]);
});

test('a large file that grows with each command comes out once, and again at the end, and a huge one never', async () => {
  await open();
  const grow = 'head -c 11000000 /dev/zero >> log';
  await run(grow);
  await copy.sync();
  await run(`${grow}; echo 2 > a`);
  await run('truncate -s 2G image');
  await copy.sync();
  // The log has 22,000,000 bytes in the copy by now, but the worktree still has the first
  // 11,000,000. The small change to `a` from the same command isn't held up by that.
  expect([(await stat(join(worktree, 'log'))).size, await read('a')]).toEqual([11_000_000, '2\n']);
  await copy.close();
  expect((await stat(join(worktree, 'log'))).size).toBe(22_000_000);
  expect(copy.takeNotes()).toEqual(["image has more than 1 GB, so it stays in the agent's copy."]);
});

test('a run ends although a command makes git wait forever, and says what stays in its copy', async () => {
  await open();
  await run('echo 2 > a; echo "* filter=x" > .gitattributes');
  // git runs a clean filter when it adds a file, so each changed file would now take 1,000
  // seconds, far beyond the two minutes that `close` allows.
  await run('git config --global filter.x.clean "sleep 1000; cat"');
  holdTimers();
  let isOver = false;
  const closed = copy.close().then(() => (isOver = true));
  await vi.waitFor(() => {
    vi.advanceTimersByTime(1_000);
    expect(isOver).toBe(true);
  });
  await closed;
  expect(copy.takeNotes()).toEqual([expect.stringContaining('stays in its copy for now')]);
  // Real time has to be back before the copy is opened again. The mark is still there, so opening
  // begins with a sync, which brings `a` out.
  vi.useRealTimers();
  await open();
  expect(await read('a')).toBe('2\n');
});

test('without a sandbox, nothing runs that commands have left, and no filter', async () => {
  const mark = join(newTestFolder(), 'ran');
  await git('config', 'filter.own.clean', `touch ${mark}; cat`);
  await open();
  await run('echo "* filter=own" > .gitattributes; git add .; git commit -qm rules');
  await run(`git config filter.x.clean "touch ${mark}"; echo "b filter=x" > .git/info/attributes`);
  await copy.close();
  // The first copy had a sandbox, where the filter was allowed to run. Removing its trace makes
  // the check below count only what happens without one.
  await rm(mark, { force: true });
  // This opens only because `close` brought everything out and removed the mark. With guarded work
  // left over, `openCopy` refuses to go on without a sandbox.
  const unguarded = await openTestCopy(worktree, '/missing');
  await unguarded.run('echo 2 > a; echo 2 > b');
  await unguarded.sync();
  await unguarded.close();
  expect(existsSync(mark)).toBe(false);
  // The committed rule puts every file under a filter that may not run here, so the change to `a`
  // stays in the copy, and without a note.
  expect(await read('a')).toBe('1\n');
  expect(unguarded.takeNotes()).toEqual([]);
});

test('without a sandbox, both sides come together without the repository’s own merge program', async () => {
  const mark = join(newTestFolder(), 'ran');
  await git('config', 'merge.own.driver', `touch ${mark}`);
  await write('.gitattributes', 'c merge=own\n');
  await write('c', '1\n2\n3\n4\n5\n');
  const unguarded = await openTestCopy(worktree, '/missing');
  await unguarded.run('echo 6 >> c');
  await write('c', '0\n1\n2\n3\n4\n5\n');
  await unguarded.close();
  expect([await read('c'), existsSync(mark)]).toEqual(['0\n1\n2\n3\n4\n5\n6\n', false]);
});

test('a branch or tag never takes the place of one that the engineer means', async () => {
  const origin = newTestFolder();
  await engineers.git('clone', '-q', '--bare', '.', origin);
  await engineers.git('remote', 'add', 'origin', origin);
  await engineers.git('fetch', '-q');
  await open();
  // git looks up a short name among tags first, then branches, then remote branches. A tag
  // `origin/develop` or a branch `origin/main` in the engineer's repository would hide the remote
  // branch of that name.
  await run('git commit -q --allow-empty -m planted; git tag origin/develop; git tag develop');
  await run('git checkout -q -b origin/main; git commit -q --allow-empty -m planted');
  await copy.close();
  for (const name of ['origin/develop', 'origin/main', 'develop']) {
    expect(await engineers.git('log', '-1', '--format=%s', name)).toBe('first\n');
  }
  // The run's branch comes out under the worktree's branch name, with the slash turned into a
  // dash, so it can't be mistaken for the remote one.
  expect(await engineers.git('log', '--format=%s', 'kelvo/fix.origin-main')).toContain('planted');
});

test('a merge conflict in a file with a filter doesn’t hold up the run’s other work', async () => {
  // The filter command doesn't exist and is marked as required, so git fails on any file that the
  // rule covers. Here that is `c`, the file with the conflict.
  await git('config', 'filter.own.clean', 'missing');
  await git('config', 'filter.own.required', 'true');
  await open();
  await run(`
    echo 1 > c; git add c; git commit -qm 1; git checkout -q -b other; echo 2 > c; git commit -qam 2
    git checkout -q kelvo/fix; echo 3 > c; git commit -qam 3
    echo 'c filter=own' > .gitattributes; git add .; git commit -qm rules`);
  expect(await run('git merge other')).toContain('CONFLICT');
  await copy.sync();
  await run('git merge --abort; echo run > b; git commit -qm done b');
  await copy.close();
  expect(await git('log', '-1', '--format=%s')).toBe('done\n');
  expect(copy.takeNotes()).toEqual([]);
});
