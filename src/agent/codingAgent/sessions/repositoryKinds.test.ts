/*
 * Checks that a session can work in many kinds of repository. Each kind changes a small repository
 * with two commits, then a worktree is created from it and a command runs there through the
 * sandbox. The run then commits a change and leaves a new file. After the sandbox is closed, git
 * in the worktree must show that commit and just the expected untracked files.
 */
import { mkdir, rename, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { HAS_SANDBOX, TEST_SANDBOX } from '../../../../standins/sandbox/testSandbox.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { testGit } from '../../../shared/testGit.ts';
import { testRepositories, type TestRepository } from '../../../shared/testRepository.ts';
import { openTestSandbox } from '../sandbox/testRunSandbox.ts';
import { codingDraft } from './testSessions.ts';
import { createWorkFolder } from './workFolder.ts';

/**
 * The cases rely on this content: a sparse checkout keeps `d` and leaves out `e`, and a clone of
 * depth 1 has only `second` in its log.
 */
const newEngineers = testRepositories(async ({ git, commit }) => {
  await git('config', 'user.name', 'Åse Berg');
  await git('config', 'user.email', 'aase@example.com');
  await commit('first', { 'd/a': '1\n', 'd/b': '1\n', 'e/c': '1\n' });
  await commit('second', { 'd/a': '2\n' });
});

/**
 * What a kind leaves out is expected to be empty. Without `output`, the first status must be clean
 * and the command must write nothing.
 */
interface Kind {
  readonly prepare: (engineers: TestRepository) => Promise<unknown>;
  /** What the engineer does in the new worktree. */
  readonly begin?: (worktree: string) => Promise<unknown>;
  /** A command of the run, and what it writes. */
  readonly command?: string;
  readonly output?: string;
  /** What is in the worktree at the end besides the usual changes. */
  readonly status?: string;
}

/** Makes the repository a clone of itself with these options. */
const clone =
  (...options: string[]) =>
  async ({ folder, git }: TestRepository) => {
    await git('config', 'uploadpack.allowFilter', 'true');
    await rename(folder, `${folder}-far`);
    await testGit('/', ['clone', '-q', ...options, `file://${folder}-far`, folder]);
  };

const KINDS: Readonly<Record<string, Kind>> = {
  'a sparse checkout': {
    // The branch `other` changes a file outside the sparse part, so the merge has to update `e/c`
    // without it being on disk. `ls` therefore shows only `d`, and `e/new` is the one untracked
    // file in `e`.
    prepare: async ({ git, commit }) => {
      await git('checkout', '-q', '-b', 'other');
      await commit('other', { 'e/c': '2\n' });
      await git('checkout', '-q', 'main');
      await git('sparse-checkout', 'set', '--cone', 'd');
    },
    command: 'ls; git merge -q other; mkdir -p e; echo 1 > e/new',
    output: 'd\n',
    status: '?? e/new\n',
  },
  'a clone without its history': {
    prepare: clone('--depth=1'),
    command: 'git log --format=%s',
    output: 'second\n',
  },
  'a clone that lacks older files': {
    prepare: clone('--filter=blob:none'),
    command: 'git log --format=%s',
    output: 'second\nfirst\n',
  },
  'a repository with longer names for commits': {
    // The hash format is fixed when a repository is created, so the old `.git` moves aside and a
    // new one takes its place.
    prepare: async ({ folder, commit }) => {
      await rename(join(folder, '.git'), `${folder}-old`);
      await testGit(folder, ['init', '-q', '-b', 'main', '--object-format=sha256']);
      await commit('first');
    },
  },
  'a second checkout': {
    // The engineer's folder is itself a worktree here, so its `.git` is a file that points to the
    // first checkout.
    prepare: async ({ folder }) => {
      await rename(folder, `${folder}-first`);
      await testGit(`${folder}-first`, ['worktree', 'add', '-q', '-b', 'second', folder]);
    },
  },
  'line ends that git changes': {
    // Git stores `d/a` as "2\n" but checks it out as "2\r\n". `od` prints these characters as
    // escapes, so `String.raw` is needed to expect real backslashes.
    prepare: async ({ git }) => {
      await git('config', 'core.autocrlf', 'true');
    },
    command: 'od -An -c d/a | tr -d " "',
    output: String.raw`2\r\n` + '\n',
  },
  'names in any bytes, and in any case': {
    // `\374` is a single byte that isn't valid UTF-8, so the shell has to create the name and not
    // Node. On a disk that ignores case, `README` and `readme` are one file.
    prepare: async ({ folder, git }) => {
      const script = `printf 1 > "$(printf 'gr\\374n')"; printf 1 > 'tab	"line
and ä'; printf 1 > README; printf 1 > readme`;
      await testGit(folder, ['-c', `alias.make=!${script}`, 'make']);
      await git('add', '-A');
      await git('commit', '-qm', 'names');
    },
    command: 'for each in *; do [ -d "$each" ] || printf 2 > "$each"; done; git commit -qam names',
  },
  'links that lead out, files that nobody may read, and one in place of a folder': {
    // `git commit -a` records that `e/c` is gone but doesn't add the new file `e`, so that stays
    // untracked like `locked`.
    prepare: async ({ folder, git }) => {
      await symlink('/etc', join(folder, 'link'));
      await git('add', '-A');
      await git('commit', '-qm', 'link');
    },
    command: 'rm -r e; echo file > e; echo secret > locked; chmod 0 locked',
    status: '?? e\n?? locked\n',
  },
  'repositories inside': {
    // Mode 160000 is an entry for a commit of another repository. There is no `.gitmodules`, so it
    // has no name, and its commit can't be found.
    prepare: async ({ folder, git }) => {
      await mkdir(join(folder, 'link'));
      await git('update-index', '--add', '--cacheinfo', `160000,${'1'.repeat(40)},link`);
      await git('commit', '-qm', 'without a name');
    },
    // Happens before the sandbox opens, so `own/` is already in the first status. The command
    // creates the other two repositories during the run.
    begin: async (worktree) => {
      await mkdir(join(worktree, 'own'));
      await testGit(join(worktree, 'own'), ['init', '-q']);
    },
    output: '?? own/\n',
    command:
      'mkdir empty full; git -C empty init -q; git -C full init -q; cd full; echo 1 > 1; git add 1; git -c user.name=x -c user.email=x commit -qm 1',
    status: '?? empty/\n?? full/\n?? own/\n',
  },
  'very many branches': {
    prepare: async ({ folder, git }) => {
      const head = (await git('rev-parse', 'HEAD')).trim();
      // Written straight to the file, since creating 20,000 branches one by one would be slow. All
      // lines begin with the same commit, so sorting them sorts by name, with `b10` before `b2`.
      const lines = Array.from(
        { length: 20_000 },
        (_, at) => `${head} refs/remotes/origin/b${at}\n`,
      );
      await writeFile(join(folder, '.git/packed-refs'), lines.toSorted().join(''));
    },
  },
};

test.each(Object.entries(KINDS))('a session works with %s', async (_kind, kind) => {
  const engineers = await newEngineers();
  await kind.prepare(engineers);
  const draft = codingDraft({ repoPath: engineers.folder, worktreeName: 'fix' });
  const { worktreePath } = await createWorkFolder(newTestFolder(), [], draft, 'Fix');
  await kind.begin?.(worktreePath);
  const sandboxExec = HAS_SANDBOX ? TEST_SANDBOX : undefined;
  const sandbox = await openTestSandbox({ worktree: worktreePath, sandboxExec });
  const run = async (command: string) => {
    const { stdout, stderr } = await sandbox.command(command);
    // Includes stderr, so an unexpected warning from git fails the test too.
    return stdout + stderr;
  };

  expect(await run(`git status --porcelain; ${kind.command ?? ''}`)).toBe(kind.output ?? '');
  // `-a` takes only files that git already tracks, so `d/new` stays untracked in each case.
  await run('echo run > d/a; git commit -qam run; echo new > d/new');
  await sandbox.close();
  const git = (...args: string[]) => testGit(worktreePath, args);
  // Splits the status into lines that keep their line ends. Both sides are sorted before they are
  // compared, so the order of the files doesn't matter.
  const expected = ['?? d/new\n', ...(kind.status?.match(/.*\n/g) ?? [])];
  expect((await git('status', '--porcelain')).match(/.*\n/g)?.toSorted()).toEqual(
    expected.toSorted(),
  );
  expect(await git('log', '-1', '--format=%s')).toBe('run\n');
});
