import { existsSync } from 'node:fs';
import { link, mkdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';

import { beforeEach, expect, test, vi } from 'vitest';

import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { testGit } from '../../../shared/testGit.ts';
import { testRepositories, type TestRepository } from '../../../shared/testRepository.ts';
import { holdTimers } from '../../../shared/testTimers.ts';
import { recoverWork, type RunCopy } from './runCopy.ts';
import { openTestCopy, runInCopy } from './testCopy.ts';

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
beforeEach(async () => {
  engineers = await newEngineers();
  worktree = join(newTestFolder(), 'fix');
  await engineers.git('worktree', 'add', '-q', '-b', 'kelvo/fix', worktree);
});

async function open(folder = worktree): Promise<void> {
  copy = await openTestCopy(folder);
}

/** What the engineer does in the worktree. */
const git = (...args: string[]) => testGit(worktree, args);
const write = (path: string, content: string) => writeFile(join(worktree, path), content);
const read = (path: string) => readFile(join(worktree, path), 'utf8');

/** What a command does in the copy. */
const run = (command: string) => runInCopy(copy, command);

const refs = async () =>
  (await engineers.git('log', '--no-walk', '--branches', '--tags', '--format=%D: %s'))
    .replaceAll(/was-\w+/g, 'was')
    .trim()
    .split('\n')
    .toSorted();
const status = () => git('status', '--porcelain', '-b');

test('the engineer gets a run’s commits and unfinished work, and no other change', async () => {
  await open();
  expect(await run('git stash list; git branch')).toBe('  develop\n* kelvo/fix\n  main\n');
  await run(
    'echo 2 > a; git commit -qam fixed; git checkout -q develop; echo 3 > a; git commit -qam elsewhere',
  );
  await run(
    'git checkout -q kelvo/fix; git tag -d v1; git branch -D main; git replace HEAD develop',
  );
  await run('rm b; mkdir b; echo 4 > b/x; echo new > new; mkdir out; echo ignored > out/x');
  await engineers.commit('meanwhile', { c: '' });
  await engineers.git('gc', '-q', '--prune=now');
  await copy.close();
  expect(await refs()).toEqual([
    'HEAD -> main: meanwhile',
    'kelvo/fix.develop: elsewhere',
    'kelvo/fix: fixed',
    'tag: v1, develop: first',
  ]);
  expect(await status()).toBe('## kelvo/fix\nD  b\nA  b/x\nA  new\n');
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
  const script = `#!/bin/sh\ncase $2 in *"${worktree}"*) printf %s "$2" > ${folder}/profile ;; esac\nexec ${unguarded} "$@"\n`;
  await writeFile(sandbox, script, { mode: 0o700 });
  await openTestCopy(worktree, sandbox);
  const profile = await readFile(join(folder, 'profile'), 'utf8');
  const [closed = '', open = ''] = ['deny', 'allow'].map(
    (action) => profile.split('\n').find((line) => line.startsWith(`(${action} file-read* `)) ?? '',
  );
  expect(closed).toContain(`(subpath "${engineers.folder}")`);
  expect(closed).toContain(`(subpath "${worktree}")`);
  expect(open).toContain(`(subpath "${engineers.folder}/.git/objects")`);
});

test('what the engineer changes while a run works reaches it, and nobody’s work is lost', async () => {
  await open();
  await run('echo run > b');
  await write('a', 'engineer\n');
  await write('theirs', 'new\n');
  expect(await run('cat a theirs b')).toBe('engineer\nnew\nrun\n');
  await copy.handOut();
  expect(await status()).toBe('## kelvo/fix\n M a\nM  b\n?? theirs\n');
  await git('commit', '-qam', 'reviewed');
  await run('echo more > c; git add c; git commit -qm more');
  await copy.handOut();
  expect(await git('log', '-3', '--format=%s')).toBe('more\nreviewed\nfirst\n');
  expect(copy.takeNotes()).toEqual([]);

  await write('b', 'engineer’s version\n');
  await run('true');
  await run('echo the agent’s version > b');
  await write('b', 'engineer’s other version\n');
  await copy.handOut();
  expect(await read('b')).toBe('engineer’s other version\n');
  expect(copy.takeNotes()).toEqual([expect.stringContaining('on the branch kelvo/fix.apart.')]);
  expect(await engineers.git('show', 'kelvo/fix.apart:b')).toBe('the agent’s version\n');
  expect(await run('cat b; git show kelvo/fix.apart:b')).toBe(
    'engineer’s other version\nthe agent’s version\n',
  );
});

test.each([
  ['', false],
  [', also if the engineer has removed its refs', true],
])('work of a killed program comes out at the next start%s', async (_when, isRemoved) => {
  await open();
  await run('echo 2 > a; git commit -qam fixed; echo 3 > a; echo new > new');
  await copy.sandbox.close();
  if (isRemoved) await engineers.git('update-ref', '-d', 'refs/kelvo/fix/last');
  const sandboxExec = await makeUnguardedSandbox(newTestFolder());
  expect(await recoverWork({ worktree, sandboxExec })).toEqual([]);
  expect(await status()).toBe('## kelvo/fix\nM  a\nA  new\n');
  expect(await git('log', '-1', '--format=%s')).toBe('fixed\n');
  await rm(worktree, { recursive: true });
  expect(await recoverWork({ worktree, sandboxExec })).toEqual([]);
});

test('so does the work of a run from before the update, which had the worktree itself', async () => {
  const repository = join(engineers.folder, '.git/worktrees/fix/kelvo/git');
  await mkdir(dirname(repository));
  await engineers.git('clone', '-q', '--bare', '--shared', '.', repository);
  await engineers.git('--git-dir', repository, 'config', 'core.bare', 'false');
  const ofRun = (...args: string[]) =>
    testGit(worktree, ['--git-dir', repository, '--work-tree', '.', ...args]);
  await ofRun('symbolic-ref', 'HEAD', 'refs/heads/kelvo/fix');
  await ofRun('reset', '-q');
  await write('a', '2\n');
  await ofRun('-c', 'user.name=x', '-c', 'user.email=x', 'commit', '-qam', 'fixed');
  await write('b', 'unfinished\n');
  await write('.env', 'planted');
  await writeFile(join(worktree, '.git'), `gitdir: ${repository}\n`);
  const sandboxExec = await makeUnguardedSandbox(newTestFolder());
  expect(await recoverWork({ worktree, sandboxExec })).toEqual([]);
  expect(await status()).toBe('## kelvo/fix\nM  b\n');
  expect(await git('log', '-2', '--format=%s')).toBe('fixed\nfirst\n');
  expect(existsSync(join(worktree, '.env'))).toBe(false);
});

test('commits of another branch end up on the session’s own if they continue it, or beside it', async () => {
  await open();
  await run('git checkout -q -b topic; echo 2 > a; git commit -qam topic');
  await copy.handOutCommits();
  expect(await git('log', '-1', '--format=%D: %s')).toBe('HEAD -> kelvo/fix: topic\n');
  await run('git checkout -q --orphan new; git rm -qrf .; echo x > x; git add x');
  await run(
    'git stash -q; for each in 1 2; do echo $each > x; git add x; git commit -qm $each; done',
  );
  await run('git checkout -q topic; for each in 3 4; do echo $each > a; git stash -q; done');
  await run('git checkout -q --orphan empty');
  await copy.close();
  expect(copy.takeNotes()).toEqual([]);
  expect(await refs()).toEqual([
    'HEAD -> main, tag: v1, develop: first',
    'kelvo/fix.new: 2',
    expect.stringMatching(/^kelvo\/fix\.stash\.2: /),
    expect.stringMatching(/^kelvo\/fix\.stash: /),
    'kelvo/fix: topic',
  ]);
});

test('commits that have been on the session’s branch are kept once the run has left them for it', async () => {
  await open();
  await run('git checkout -q -b topic; echo 2 > a; git commit -qam one');
  await copy.handOutCommits();
  await run('git checkout -q kelvo/fix');
  await copy.handOut();
  expect(await refs()).toContain('kelvo/fix.topic: one');
  await run('git branch -m topic topic/two; git checkout -q topic/two; echo 3 > a');
  await run('git commit -qam two; git checkout -q kelvo/fix');
  await copy.close();
  expect(await refs()).toContain('kelvo/fix.topic-two: two');
});

test('work that the engineer hasn’t committed is kept if a run takes it back', async () => {
  await open();
  await write('a', 'engineer\n');
  await run('cat a; echo run > b');
  await copy.handOut();
  await run('git checkout -q b');
  await copy.handOut();
  expect(copy.takeNotes()).toEqual([]);
  await run('git reset -q --hard');
  await copy.close();
  expect([await read('a'), await engineers.git('show', 'kelvo/fix.undone:a')]).toEqual([
    '1\n',
    'engineer\n',
  ]);
  expect(copy.takeNotes()).toEqual([expect.stringMatching(/in a\..* kelvo\/fix\.undone\.$/)]);
});

test('work comes out although a run has left pipes, where git would wait forever', async () => {
  await open();
  await run('echo 2 > a; rm b; mkfifo b; mkdir new; echo 3 > new/x; mkfifo new/.gitignore');
  holdTimers();
  let isOut = false;
  const handedOut = copy.handOut().then(() => (isOut = true));
  await vi.waitFor(() => {
    vi.advanceTimersByTime(10_000);
    expect(isOut).toBe(true);
  });
  await handedOut;
  expect(await status()).toBe('## kelvo/fix\nM  a\nD  b\nA  new/x\n');
});

test('a link can take the place of a folder', async () => {
  await open();
  await run('mkdir d; echo 1 > d/x; git add d; git commit -qm folder; rm -r d; ln -s /dev d');
  await copy.handOut();
  expect(await status()).toBe('## kelvo/fix\nA  d\nD  d/x\n');
  await git('reset', '-q', '--hard');
  await rm(join(worktree, 'd'), { recursive: true });
  await symlink('out', join(worktree, 'd'));
  await write('.gitignore', 'd\nout\n');
  expect(await run('ls')).toBe('a\nb\n');
});

test('the engineer’s changes come in although a git command was killed', async () => {
  await open();
  await run('touch .git/index.lock .git/refs/heads/kelvo/fix.lock');
  await write('a', 'engineer\n');
  await git('commit', '-qam', 'reviewed');
  expect(await run('git show --format=%s')).toContain('reviewed');
});

test.each([
  ['a crash has damaged the copy’s branch', 'echo > .git/refs/heads/kelvo/fix'],
  ['its branches are gone', 'rm -r .git/refs'],
  ['a file has taken their place', 'rm -r .git/refs; echo > .git/refs'],
])('work comes out although %s', async (_, damage) => {
  await open();
  await run('echo 2 > a; git commit -qam fixed');
  await copy.handOutCommits();
  await run(`echo 3 > b; ${damage}`);
  await copy.close();
  expect(copy.takeNotes()).toEqual([]);
  expect(await status()).toBe('## kelvo/fix\nM  b\n');
  expect(await git('log', '-1', '--format=%s')).toBe('fixed\n');
});

test('a repository that a run has created inside its copy is kept on a branch', async () => {
  await open();
  await run('git clone -q . same; git init -q "my app"; echo new > "my app/x"');
  await run('git init -q blå; cd blå; echo added > x; git add x');
  await run('cd blå; git -c user.name=x -c user.email=x commit -qm x');
  await run('git add blå; git commit -qm blå');
  await copy.close();
  expect(await engineers.git('show', 'kelvo/fix.my-app:x')).toBe('new\n');
  expect(await engineers.git('show', 'kelvo/fix.blå:x')).toBe('added\n');
  expect(copy.takeNotes()).toEqual([
    expect.stringMatching(/^my app is .* kelvo\/fix\.my-app\.$/),
    expect.stringMatching(/^blå is .* kelvo\/fix\.blå\.$/),
  ]);
});

test('work waits until the worktree is back, also if the repository has moved', async () => {
  await open();
  await run('echo 2 > a; git commit -qam fixed');
  const moved = newTestFolder();
  await rename(worktree, join(moved, 'fix'));
  await copy.close();
  const options = { worktree, sandboxExec: await makeUnguardedSandbox(newTestFolder()) };
  await expect(recoverWork(options)).rejects.toThrow(/is missing/);
  await rename(join(moved, 'fix'), worktree);
  await rename(engineers.folder, join(moved, 'repository'));
  await testGit(join(moved, 'repository'), ['worktree', 'repair', worktree]);
  expect(await recoverWork(options)).toEqual([]);
  expect(await git('log', '-1', '--format=%s')).toBe('fixed\n');
});

test('work on no branch is kept although the engineer has moved theirs', async () => {
  await git('commit', '-q', '--allow-empty', '-m', 'theirs');
  await open();
  await run('git checkout -q --detach; echo run > b');
  await git('reset', '-q', '--soft', 'HEAD~1');
  await copy.close();
  expect(await engineers.git('show', 'kelvo/fix.apart:b')).toBe('run\n');
  expect(copy.takeNotes()).toEqual([expect.stringContaining('kelvo/fix.apart')]);
});

test('a rebase that a run leaves halfway is undone, and its files are kept', async () => {
  await open();
  await run('echo ours > a; git commit -qam ours; git checkout -q develop; echo theirs > a');
  await run('git commit -qam theirs; git checkout -q kelvo/fix; echo unfinished > b');
  const steps = `git rebase --autostash develop -x 'touch ran'`;
  expect(await run(`${steps}; echo half > a`)).toContain('CONFLICT');
  await copy.close();
  expect(await git('log', '-1', '--format=%s')).toBe('ours\n');
  expect(await status()).toBe('## kelvo/fix\nM  b\n');
  const [note = ''] = copy.takeNotes();
  const [kept = ''] = /kelvo\/\S+(?=\.$)/.exec(note) ?? [];
  expect(await engineers.git('show', `${kept}:a`)).toBe('half\n');
});

test.each([
  ['merge', 'git merge theirs', ['ours', 'theirs']],
  ['cherry-pick', 'git cherry-pick theirs later', ['ours']],
  ['revert', 'git revert --no-edit HEAD~1', ['ours']],
])('the engineer can finish a %s that a run left halfway', async (_what, command, parents) => {
  await open();
  await run(
    'git checkout -q -b theirs; echo theirs > a; echo new > new; git add new; git commit -qam theirs',
  );
  await run('git checkout -q -b later; git commit -q --allow-empty -m later');
  await run(
    'git checkout -q kelvo/fix; echo base > a; git commit -qam base; echo ours > a; git commit -qam ours',
  );
  expect(await run(command)).toContain('CONFLICT');
  const before = await run('git status --porcelain');
  await copy.close();
  expect(await git('status', '--porcelain')).toBe(before);
  await expect(git('commit', '--no-edit')).rejects.toThrow(/unmerged/);
  await write('a', 'both\n');
  await git('commit', '-qam', 'finished');
  expect((await git('show', '-s', '--format=%s', 'HEAD^@')).trim().split('\n')).toEqual(parents);
});

test('the engineer’s commits are kept, whatever a run does to their branch', async () => {
  await open();
  await run('echo 2 > a; git commit -qam secret');
  await copy.handOutCommits();
  expect(await refs()).toContain('kelvo/fix: secret');
  await run('git reset -q --hard HEAD~1');
  await copy.handOut();
  expect((await refs()).join()).not.toContain('secret');
  await write('b', 'reviewed\n');
  await git('commit', '-qam', 'reviewed');
  await run('git commit -q --amend -m rewritten');
  await copy.close();
  expect(await refs()).toEqual(
    expect.arrayContaining(['kelvo/fix: rewritten', 'kelvo/fix.was: reviewed']),
  );
});

test('while something else is checked out in the worktree, the run’s work waits on a branch', async () => {
  await open();
  await git('checkout', '-q', '-b', 'mine');
  await run('echo 2 > a; git commit -qam run; echo 3 > a');
  await copy.handOut();
  expect(await status()).toBe('## mine\n');
  expect(await engineers.git('show', 'kelvo/fix.apart:a')).toBe('3\n');
  await git('checkout', '-q', 'kelvo/fix');
  await git('branch', '-m', 'renamed');
  await run('true');
  await copy.close();
  expect(await status()).toBe('## renamed\nM  a\n');
  expect(await refs()).not.toContain('kelvo/fix: run');
  expect(copy.takeNotes()).toHaveLength(1);
});

test('commands can’t read what git ignores in the worktree by changing what it ignores', async () => {
  await engineers.write({ '.git/info/exclude': '*.mine\n' });
  await git('config', 'core.excludesFile', join(engineers.folder, '.git/theirs'));
  await engineers.write({ '.git/theirs': '*.key\n' });
  await write('.gitignore', '.env\nout/\n');
  await mkdir(join(worktree, 'd [1]/e'), { recursive: true });
  await write('d [1]/.gitignore', '/local\ntoken\n');
  await git('add', '-A');
  await git('commit', '-qm', 'rules');
  await write('d [1]/e/.gitignore', 'uncommitted\n');
  await open();
  await run(
    'printf "!.env\n!*.key\n!*.mine\n" > .gitignore; echo later > "d [1]/.gitignore"; git commit -qam rules',
  );
  await copy.handOut();
  await run('rm "d [1]/.gitignore" "d [1]/e/.gitignore"');
  await copy.handOut();
  await mkdir(join(worktree, 'd [1]/e'), { recursive: true });
  const secrets = [
    '.env',
    'a.key',
    ':!a.key',
    'a.mine',
    'd [1]/local',
    'd [1]/later',
    'd [1]/e/token',
    'd [1]/e/uncommitted',
  ];
  for (const path of [...secrets, 'd [1]/e/local', 'new']) await write(path, 'of the engineer');
  expect(await run('git ls-files -o; git ls-files')).not.toMatch(
    /env|key|mine|token|later|uncommitted/,
  );
  expect(await run('grep -rl "of the engineer" . | sort')).toBe('./d [1]/e/local\n./new\n');
});

test('nothing that git ignores in the worktree is overwritten', async () => {
  await open();
  // As on a disk where both names are the same file.
  await link(join(worktree, 'a'), join(worktree, 'A'));
  await writeFile(join(engineers.folder, '.git/info/exclude'), 'A\n');
  await run('git mv a A; git commit -qm renamed');
  await copy.handOut();
  expect(await git('log', '-1', '--format=%s')).toBe('renamed\n');
  await write('.env', 'the engineer’s');
  await run('echo of the run > .env; git add -f .env; git commit -qm env');
  await copy.close();
  expect(await read('.env')).toBe('the engineer’s');
  expect(copy.takeNotes()).toEqual([
    expect.stringMatching(/contains \.env.* kelvo\/fix\.apart\.$/),
  ]);
  expect(await engineers.git('show', 'kelvo/fix.apart:.env')).toBe('of the run\n');
});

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

test('no file reaches a run without its filter because the run has removed the rule', async () => {
  await git('config', 'filter.hide.clean', 'cat');
  await Promise.all(['d', 'blå'].map((folder) => mkdir(join(worktree, folder))));
  for (const path of ['d/a', 'blå/a']) await write(path, 'stored\n');
  await write('blå/.gitattributes', 'a filter=hide\n');
  await git('add', '-A');
  await git('commit', '-qm', 'files');
  await write('d/.gitattributes', 'a filter=hide\n');
  await open();
  await run('rm */.gitattributes; git commit -qam rules');
  await copy.handOut();
  for (const path of ['d/a', 'blå/a']) await write(path, 'of the engineer\n');
  expect(await run('cat */a')).toBe('stored\nstored\n');
});

test('no conflict comes out without its files, because the engineer’s git would fail', async () => {
  await open();
  await run(`
    git init -q out/other
    hash=$(echo lost | git -C out/other hash-object -w --stdin)
    echo "$PWD/out/other/.git/objects" >> .git/objects/info/alternates
    git rm -q --cached a
    printf '100644 %s %d\\ta\\n' $hash 2 $hash 3 | git update-index --index-info
  `);
  await copy.handOut();
  expect(await git('ls-files', '-u')).toBe('');
  expect(copy.takeNotes()).toEqual([expect.stringContaining("can't come out")]);
});
