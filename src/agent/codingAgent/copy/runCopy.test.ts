import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, onTestFinished, test } from 'vitest';

import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { testGit } from '../../../shared/testGit.ts';
import { testRepositories, type TestRepository } from '../../../shared/testRepository.ts';
import { openCopy, type RunCopy } from './runCopy.ts';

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
  copy = await openCopy({
    worktree: folder,
    sandboxExec: await makeUnguardedSandbox(newTestFolder()),
  });
  onTestFinished(() => copy.close());
}

/** What the engineer does in the worktree. */
const git = (...args: string[]) => testGit(worktree, args);
const write = (path: string, content: string) => writeFile(join(worktree, path), content);
const read = (path: string) => readFile(join(worktree, path), 'utf8');

/** What a command does in the copy. */
async function run(command: string): Promise<string> {
  await copy.takeIn();
  let output = '';
  const take = (bytes: Buffer) => void (output += bytes.toString());
  await copy.sandbox.runCommand(command, { timeoutMs: 60_000, onStdout: take, onStderr: take });
  return output;
}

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
  await run('echo 4 > b; echo new > new; mkdir out; echo ignored > out/x');
  await engineers.commit('meanwhile', { c: '' });
  await engineers.git('gc', '-q', '--prune=now');
  await copy.close();
  expect(await refs()).toEqual([
    'HEAD -> main: meanwhile',
    'kelvo/fix.develop: elsewhere',
    'kelvo/fix: fixed',
    'tag: v1, develop: first',
  ]);
  expect(await status()).toBe('## kelvo/fix\nM  b\nA  new\n');
  expect([await read('a'), await read('b'), existsSync(join(worktree, 'out'))]).toEqual([
    '2\n',
    '4\n',
    false,
  ]);
  expect(copy.takeNotes()).toEqual([]);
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
