/*
 * Checks that a session's work folder can be removed whatever state it was left in. Each case
 * creates a real worktree, damages it or git's record of it, and calls `removeWorkFolder`.
 * Afterwards the worktree, the record and the session's branch must be gone, while the engineer's
 * branches, git settings and a folder outside the worktree must be untouched.
 */
import { execFile } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { chmod, mkdir, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';

import { expect, test } from 'vitest';

import { newTestHome } from '../../../../standins/sandbox/testSandbox.ts';
import { testGit } from '../../../shared/testGit.ts';
import { testRepositories } from '../../../shared/testRepository.ts';
import { codingDraft, codingSession } from './testSessions.ts';
import { createWorkFolder, removeWorkFolder } from './workFolder.ts';

/**
 * The smudge filter is a command that git runs when it checks out `a`. The branch `theirs` is the
 * one that a case below makes the session's branch point to.
 */
const newRepository = testRepositories(async ({ git, commit }) => {
  await git('config', 'filter.own.smudge', 'cat -v');
  await commit('first', { a: 'a\n', '.gitattributes': 'a filter=own\n' });
  await git('branch', 'theirs');
});

/** What a command, or the engineer, can leave in a worktree. `record` is where git keeps what belongs to it. */
const LEFT: Readonly<Record<string, (worktree: string, record: string) => Promise<unknown>>> = {
  'folders without rights': async (worktree, record) => {
    for (const folder of [worktree, record]) {
      await mkdir(join(folder, 'closed/inner'), { recursive: true });
      await writeFile(join(folder, 'closed/inner/file'), '');
    }
    // The worktree comes last: once it has no rights, the folder inside it can't be reached to
    // change its rights.
    for (const path of [join(worktree, 'closed'), join(record, 'closed'), worktree]) {
      await chmod(path, 0);
    }
  },
  'a broken .git': (worktree) => writeFile(join(worktree, '.git'), 'gitdir: /nowhere\n'),
  'no .git': (worktree) => rm(join(worktree, '.git')),
  'locks, also against deletion': async (_worktree, record) => {
    // Git refuses to change the index or HEAD while their lock files exist, and `locked` marks the
    // worktree as one that mustn't be removed.
    for (const name of ['index.lock', 'HEAD.lock', 'locked'])
      await writeFile(join(record, name), '');
    // Two folders up from `.git/worktrees/fix` is `.git`, so this is the lock of the branch
    // `kelvo/fix`, which blocks its deletion.
    const branch = join(record, '../../refs/heads/kelvo/fix.lock');
    await writeFile(branch, '');
  },
  'a branch that leads to the engineer’s': (_worktree, record) =>
    testGit(record, ['symbolic-ref', 'refs/heads/kelvo/fix', 'refs/heads/theirs']),
  'a very deep tree': (worktree) =>
    promisify(execFile)('perl', ['-e', '$_ = "x" x 99; mkdir and chdir for ($_) x 60'], {
      cwd: worktree,
    }),
  'a repository inside': async (worktree) => {
    await testGit(worktree, ['init', '-q', 'inside']);
    await writeFile(join(worktree, 'inside/.git/config'), '[core]\nfsmonitor = touch /tmp/ran\n');
  },
  'links that lead out': async (worktree, record) => {
    // Three folders up from `worktrees/shop/fix` is the workspace, so the link leads to `outside`.
    // A removal that followed it would delete `kept`.
    for (const folder of [worktree, record])
      await symlink(join(worktree, '../../../outside'), join(folder, 'out'));
  },
  'a link in place of the folder': async (worktree) => {
    // The folder has to move away first, because a link can't be created where something exists.
    await rename(worktree, `${worktree}-moved`);
    await symlink(join(worktree, '../../../outside'), worktree);
    await rm(`${worktree}-moved`, { recursive: true });
  },
};

test.each(Object.entries(LEFT))('a session can be deleted: %s', async (_name, leave) => {
  const home = newTestHome();
  const workspace = join(home, 'coding');
  const outside = join(workspace, 'outside');
  await mkdir(outside, { recursive: true });
  await writeFile(join(outside, 'kept'), 'kept');
  const { folder, git } = await newRepository(join(home, 'shop'));
  // The inode number, not the content: git replaces its config file when it changes a setting, so
  // even a change that was undone would show.
  const settings = () => statSync(join(folder, '.git/config')).ino;
  const before = settings();
  const draft = codingDraft({ repoPath: folder, worktreeName: 'fix' });
  const made = await createWorkFolder(workspace, [], draft, 'Fix');
  await leave(made.worktreePath, join(folder, '.git/worktrees/fix'));

  await removeWorkFolder(workspace, codingSession({ ...made, repoPath: folder }));
  expect(await readdir(join(workspace, 'worktrees/shop'))).toEqual([]);
  expect(existsSync(join(folder, '.git/worktrees'))).toBe(false);
  // `kelvo/fix` is gone and `theirs` remains, also where the first was only a pointer to the
  // second.
  expect(await git('branch')).toBe('* main\n  theirs\n');
  // Commands of other sessions could write a new file.
  expect(settings()).toBe(before);
  expect(await readFile(join(outside, 'kept'), 'utf8')).toBe('kept');
});
