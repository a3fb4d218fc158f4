/*
 * Plays whole sessions on real git repositories in a temporary home, to show that submodules work
 * in a session's worktree and that their commits reach the engineer's copies. A test adds
 * submodules to `checkout` and commits them, because `startSession` branches the worktree off the
 * last commit. `run` then executes commands in the sandbox, and `closeRunRepository` ends the run
 * before the engineer's git looks at the result. Some tests also delete the session and check what
 * is left. The paths are shared variables that are set anew before each test.
 */
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, test } from 'vitest';

import { HAS_SANDBOX, newTestHome, testSandbox } from '../../../../standins/sandbox/testSandbox.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import { testGit } from '../../../shared/testGit.ts';
import { testRepositories } from '../../../shared/testRepository.ts';
import type { CodingSessionRecord } from '../record/codingSession.ts';
import { makeCommandFolders } from '../sandbox/commandFolders.ts';
import { sandboxEnv, sandboxProfile } from '../sandbox/sandbox.ts';
import { removeWorkFolder } from '../sessions/workFolder.ts';
import { addAll } from './addAll.ts';
import { addSubmodules } from './addSubmodules.ts';
import { closeRunRepository, createRunRepository } from './runRepository.ts';

/**
 * Goes into the engineer's home and that of the commands. With `recurse`, commands such as `git
 * checkout` also update the submodules, which is harder to support than git's default.
 */
const SETTINGS = '[user]\nname = Åse Berg\nemail = aase@example.com\n[submodule]\nrecurse = true\n';

/**
 * Two commits, so that `HEAD^` exists for a checkout or rebase, and an untouched submodule's
 * `file` reads `second`.
 */
const newRepository = testRepositories(async ({ commit }) => {
  await commit('first', { file: 'first\n' });
  await commit('second', { file: 'second\n' });
});

/** Contains the engineer's checkout `shop`, and `lib`, which becomes its submodule `vendor/my lib`. */
let home: string;
/**
 * Not constant within a test: one of the `REPOSITORIES` moves it to a second checkout.
 */
let checkout: string;
let worktree: string;
beforeEach(async () => {
  home = newTestHome();
  checkout = join(home, 'shop');
  worktree = join(home, 'worktrees/fix');
  await writeFile(join(home, '.gitconfig'), SETTINGS);
  for (const name of ['deep', 'lib', 'shop']) await newRepository(join(home, name));
});

/**
 * Git refuses by default to clone submodules from local paths, hence the last setting. Only calls
 * through `git` below get these, not the code under test.
 */
const ALLOWED = ['user.name=Åse Berg', 'user.email=aase@example.com', 'protocol.file.allow=always'];
const git = (...args: string[]) =>
  testGit(home, [...ALLOWED.flatMap((setting) => ['-c', setting]), ...args]);

/**
 * `content` is also the message, so a test can look for the same word in the file or in the log.
 * `add -A` includes new submodules and the commits that they are at.
 */
async function commit(folder: string, content: string): Promise<void> {
  await writeFile(join(folder, 'file'), `${content}\n`);
  await git('-C', folder, 'add', '-A');
  await git('-C', folder, 'commit', '-qm', content);
}

const addTo = (folder: string, ...args: string[]) =>
  git('-C', folder, 'submodule', 'add', '-q', ...args);

/**
 * Returns the notes for the engineer, so an empty list means that there was nothing to report.
 */
async function startSession(): Promise<string[]> {
  await git('-C', checkout, 'worktree', 'add', '-q', '-b', 'kelvo/fix', worktree);
  return await addSubmodules(checkout, worktree);
}

/** Runs a command in the real sandbox, and returns what it writes. */
async function run(command: string): Promise<string> {
  // Nothing here closes the run. Tests do that themselves, and may run several commands before it.
  const folders = await createRunRepository(worktree);
  const commands = await makeCommandFolders(home, checkout);
  await writeFile(join(commands.home, '.gitconfig'), SETTINGS);
  const profile = sandboxProfile({ worktree, ...folders, commands, systemTmp: '/tmp' });
  const sandboxed = ['-p', profile, '/bin/bash', '-c', command];
  const { stdout, stderr } = await runProgram(await testSandbox(), sandboxed, {
    cwd: worktree,
    env: sandboxEnv(process.env, undefined, commands),
    timeoutMs: 60_000,
  });
  // Includes errors, so a test that expects exact output also proves that git didn't complain.
  // Tests need this text from commands that fail, too.
  return stdout + stderr;
}

/**
 * The cast lets four fields pass for a whole record. `checkout` is read at the time of the call,
 * so a test that has changed it deletes the right session.
 */
const deleteSession = () =>
  removeWorkFolder(home, {
    target: 'repo',
    repoPath: checkout,
    worktreePath: worktree,
    branch: 'kelvo/fix',
  } as CodingSessionRecord);

/**
 * The space and the extra folder show whether paths are quoted and parents created.
 */
const PATH = 'vendor/my lib';

const REPOSITORIES: readonly [what: string, add: () => Promise<unknown>, path?: string][] = [
  ['with another name', () => addTo(checkout, '--name', 'some/lib', '../lib', PATH)],
  [
    'inside another one',
    async () => {
      // `lib` has to contain `deep` before it is added itself. As `submodule add` doesn't fill
      // what is nested, the recursive update follows.
      await addTo(join(home, 'lib'), '../deep', 'deep');
      await commit(join(home, 'lib'), 'with a submodule');
      await addTo(checkout, '../lib', PATH);
      await git('-C', checkout, 'submodule', 'update', '-q', '--init', '--recursive');
    },
    `${PATH}/deep`,
  ],
  [
    'with its repository inside',
    async () => {
      // If a repository is already there, `submodule add` takes it as it is, so its `.git` stays a
      // real folder instead of a link into `.git/modules`.
      await git('clone', '-q', join(home, 'lib'), join(checkout, PATH));
      await addTo(checkout, '../lib', PATH);
    },
  ],
  [
    'without its history',
    () => addTo(checkout, '--depth', '1', `file://${join(home, 'lib')}`, PATH),
  ],
  [
    'of a second checkout',
    async () => {
      // Git keeps the submodules of a linked worktree in that worktree's own git folder, not in
      // the common `.git/modules`.
      await git('-C', checkout, 'worktree', 'add', '-q', '-b', 'second', join(home, 'second'));
      checkout = join(home, 'second');
      await addTo(checkout, join(home, 'lib'), PATH);
    },
  ],
];

test.skipIf(!HAS_SANDBOX).each(REPOSITORIES)(
  'a submodule %s is there without a network, and its commits outlive the session',
  async (_what, add, path = PATH) => {
    await add();
    await commit(checkout, 'with submodules');
    // With the sources gone, whatever still needs to fetch from them fails, here and in the update
    // at the end.
    for (const name of ['deep', 'lib']) await rm(join(home, name), { recursive: true });
    const state = async () => [
      await git('-C', join(checkout, path), 'config', '--local', '--list'),
      await git('-C', join(checkout, path), 'status', '-b', '--porcelain'),
    ];
    const before = await state();

    expect(await startSession()).toEqual([]);
    const change = `cd '${path}' && cat file && echo changed > file && git commit -qam changed`;
    const record = 'git add -A && git commit -qm recorded';
    // Commits go from the inside out, because each repository records the commit of the one
    // within. Without nesting, the commit in `PATH` finds nothing to do, and `;` carries on. Going
    // to `HEAD^` and back takes the submodules away and restores them. The only output is that of
    // `cat`, so the final status is empty.
    expect(
      await run(
        [
          'git submodule update --init --recursive',
          '(git checkout -q HEAD^ && git checkout -q kelvo/fix) 2> /dev/null',
          `(${change})`,
          `(cd '${PATH}' && git add -A && git commit -qm recorded > /dev/null)`,
          record,
          'git status --porcelain',
        ].join('; '),
      ),
    ).toBe('second\n');
    // As after a program that was killed.
    await closeRunRepository(worktree);
    expect(await git('-C', worktree, 'status', '--porcelain')).toBe('');
    // Passing on commits must not change the settings, branch or files of the engineer's own
    // submodule.
    expect(await state()).toEqual(before);

    await git('-C', checkout, 'merge', '-q', 'kelvo/fix');
    // Takes the worktree's repositories with it, so the update below can find the changed commit
    // only in the engineer's copy.
    await deleteSession();
    expect(existsSync(worktree)).toBe(false);
    await git('-C', checkout, 'submodule', 'update', '-q', '--recursive');
    expect(await readFile(join(checkout, path, 'file'), 'utf8')).toBe('changed\n');
  },
);

test.skipIf(!HAS_SANDBOX)(
  'submodules that the engineer lacks stay empty, and git still works there',
  async () => {
    await addTo(checkout, '../lib', 'unknown');
    await addTo(checkout, '../deep', 'outdated');
    await commit(checkout, 'with submodules');
    await git('-C', checkout, 'submodule', 'deinit', '-q', 'unknown');
    // Looks like a commit but names none: `c0ffee` and 34 zeros. The note shows the first ten
    // characters, `c0ffee0000`.
    const later = 'c0ffee'.padEnd(40, '0');
    // `160000` is git's mode for a submodule. `update-index` doesn't check that the commit exists.
    await git('-C', checkout, 'update-index', '--cacheinfo', `160000,${later},outdated`);
    await git('-C', checkout, 'commit', '-qm', 'a commit that was never fetched');

    expect(await startSession()).toEqual([
      expect.stringMatching(/outdated is empty.* c0ffee0000 /),
    ]);
    expect(await run('git submodule update --init unknown')).toContain('Operation not permitted');
    // Empty output means that `add -A` also didn't take the empty folders for removed submodules.
    expect(await run('echo > new; git add -A && git commit -qm new; git status --short')).toBe('');
    expect(await readdir(join(worktree, 'outdated'))).toEqual([]);
  },
);

test.each([
  ['a name that leads out of its folder', '../../../../planted', 'zlib'],
  ['a name inside another repository', 'lib/objects', 'zlib'],
  ['a path behind a link', 'secret', 'linked/lib'],
])('nothing is read or written elsewhere because of %s', async (_what, name, path) => {
  await addTo(checkout, '--name', 'lib', '../lib', 'lib');
  // A commit that exists, so a missing one can't be the reason why the folder stays empty.
  const head = (await git('-C', join(home, 'lib'), 'rev-parse', 'HEAD')).trim();
  // There is a real repository at each `path`: `zlib` for the first two cases, and `private/lib`
  // behind the link for the third.
  await git('clone', '-q', join(home, 'lib'), join(checkout, 'zlib'));
  await mkdir(join(home, 'private'));
  await git('clone', '-q', join(home, 'lib'), join(home, 'private/lib'));
  // Replaces what `submodule add` wrote, but keeps the valid `lib`. Git would run the `ext::`
  // address as a command, and the file `ran` would show it.
  await writeFile(
    join(checkout, '.gitmodules'),
    `[submodule "lib"]\npath = lib\n[submodule "${name}"]\npath = ${path}\nurl = "ext::touch ${home}/ran"\n`,
  );
  await git('-C', checkout, 'config', `submodule.${name}.active`, 'true');
  await git('-C', checkout, 'update-index', '--add', '--cacheinfo', `160000,${head},${path}`);
  await git('-C', checkout, 'add', '.gitmodules');
  await git('-C', checkout, 'commit', '-qm', 'from a colleague');
  // Made after the commit, so only the engineer's checkout has the link.
  await symlink(join(home, 'private'), join(checkout, 'linked'));

  await startSession();
  // The valid submodule is filled, so the other one isn't empty just because everything failed.
  expect(await readFile(join(worktree, 'lib/file'), 'utf8')).toBe('second\n');
  expect(await readdir(join(worktree, path))).toEqual([]);
  expect(await readdir(join(checkout, '.git/worktrees'))).toEqual(['fix']);
  expect(await readdir(join(checkout, '.git/worktrees/fix/modules'))).toEqual(['lib']);
  expect(existsSync(join(home, 'ran'))).toBe(false);
});

test.skipIf(!HAS_SANDBOX)(
  'no command gets the engineer’s git to run anything in a submodule',
  async () => {
    await addTo(checkout, '../lib', 'lib');
    // A relative path leads into the submodule's files, where commands can write. The hook that is
    // put there later would run if the session's clone took over this setting.
    await git('-C', join(checkout, 'lib'), 'config', 'core.hooksPath', '.hooks');
    await commit(checkout, 'with a submodule');
    await startSession();
    const touch = `touch '${home}/ran'`;
    const refused = [
      `git config core.fsmonitor "${touch}"`,
      'mkdir "$(git rev-parse --git-dir)/hooks"',
      'echo x > "$(git rev-parse --git-dir)/objects/info/alternates"',
      'echo x > "$(git rev-parse --git-dir)/gitdir"',
      'mv "$(git rev-parse --git-dir)" "$(git rev-parse --git-dir)2"',
    ];
    const output = await run(`cd lib; ${refused.join('; ')}`);
    // One refusal for each command, since `;` goes on after a failure.
    expect(output.match(/Operation not permitted/g)).toHaveLength(refused.length);
    await run(
      `cd lib; mkdir .hooks; printf '#!/bin/sh\n${touch}' > .hooks/pre-commit; chmod +x .hooks/*`,
    );
    // `false` stops the rebase, which leaves `touch` as its next step. Whoever continues the
    // rebase would run it, so closing has to end it.
    await run(`cd lib; git rebase -x false -x "${touch}" HEAD^`);
    expect(await closeRunRepository(worktree)).toMatch(/^In lib: A rebase was in progress/);
    const inside = ['-C', join(worktree, 'lib')];
    await expect(git(...inside, 'rebase', '--continue')).rejects.toThrow(/[Nn]o rebase/);
    // Would run a `pre-commit` hook, as the status below would run `core.fsmonitor`.
    await git(...inside, 'commit', '-q', '--allow-empty', '-m', 'own');
    await git('-C', worktree, 'status');
    expect(existsSync(join(home, 'ran'))).toBe(false);
  },
);

test.skipIf(!HAS_SANDBOX)(
  'commits are kept if the engineer moves their repository during a run',
  async () => {
    await addTo(checkout, '../lib', 'lib');
    await commit(checkout, 'with a submodule');
    await startSession();
    await run(
      'cd lib; echo changed > file; git commit -qam changed; cd ..; git commit -qam recorded',
    );
    const moved = join(home, 'moved');
    // The worktree finds its repository by a full path, which is now wrong until `worktree repair`
    // corrects it. `checkout` keeps the old path, so the rest uses `moved`.
    await rename(checkout, moved);
    await git('-C', moved, 'worktree', 'repair');
    await git('-C', moved, 'worktree', 'repair', worktree);
    await closeRunRepository(worktree);
    expect(await git('-C', worktree, 'status', '--porcelain')).toBe('');
    const kept = ['-C', join(moved, 'lib'), 'log', '-1', '--format=%s', 'kelvo/fix'];
    expect(await git(...kept)).toBe('changed\n');
  },
);

test.skipIf(!HAS_SANDBOX)('a submodule’s stashes outlive the session', async () => {
  await addTo(checkout, '../lib', 'lib');
  await commit(checkout, 'with a submodule');
  await startSession();
  // Two different stashes, because `refs/stash` names only the latest and git keeps the older one
  // in the reflog. Both need a branch of their own.
  await run('cd lib; for each in 1 2; do echo $each > file; git stash -q; done');
  await closeRunRepository(worktree);
  await deleteSession();
  const list = ['for-each-ref', '--format=%(refname)', 'refs/heads/kelvo/fix.stash*'];
  const stashes = await git('-C', join(checkout, 'lib'), ...list);
  expect(stashes.match(/.+/g)).toHaveLength(2);
});

test.skipIf(!HAS_SANDBOX)('a submodule that a command has moved can be committed', async () => {
  await addTo(checkout, '../lib', 'lib');
  await commit(checkout, 'with a submodule');
  await startSession();
  await run('mv lib moved');
  await addAll(worktree);
  // Without `--no-renames`, git could report a single rename instead of the two entries.
  const staged = ['diff', '--cached', '--name-status', '--no-renames'];
  expect(await git('-C', worktree, ...staged)).toBe('D\tlib\nA\tmoved\n');
});

test.skipIf(!HAS_SANDBOX)('a change to a submodule’s own AGENTS.md stays', async () => {
  await writeFile(join(home, 'lib/AGENTS.md'), 'first');
  await commit(join(home, 'lib'), 'with settings');
  await addTo(checkout, '../lib', 'lib');
  await commit(checkout, 'with a submodule');
  await startSession();
  await run('echo second > lib/AGENTS.md');
  await closeRunRepository(worktree);
  expect(await readFile(join(worktree, 'lib/AGENTS.md'), 'utf8')).toBe('second\n');
});

test.skipIf(!HAS_SANDBOX)(
  'commits are kept even if a command has removed the submodule',
  async () => {
    await addTo(checkout, '../lib', 'lib');
    await commit(checkout, 'with a submodule');
    await startSession();
    // The link leads to the folder around the worktree. The commits survive because the
    // submodule's repository is in the worktree's git folder, not in `lib`.
    await run(
      'cd lib; echo changed > file; git commit -qam changed; cd ..; rm -rf lib; ln -s .. lib',
    );
    await closeRunRepository(worktree);
    expect(await git('-C', join(checkout, 'lib'), 'log', '-1', '--format=%s', 'kelvo/fix')).toBe(
      'changed\n',
    );
  },
);

test.skipIf(!HAS_SANDBOX)(
  'a submodule that only the worktree has is kept when the session is deleted',
  async () => {
    await addTo(checkout, join(home, 'lib'), 'lib');
    await commit(checkout, 'with a submodule');
    await git('-C', checkout, 'submodule', 'deinit', '-q', 'lib');
    // `deinit` only empties the folder. Without this, the engineer would still have the
    // repository.
    await rm(join(checkout, '.git/modules'), { recursive: true });
    await startSession();
    await git('-C', worktree, 'submodule', 'update', '-q', '--init');
    await run('(cd lib; echo changed > file; git commit -qam changed); git commit -qam recorded');
    await closeRunRepository(worktree);
    await git('-C', checkout, 'merge', '-q', 'kelvo/fix');
    await deleteSession();
    // Now the update can get the commit only from the repository that was kept on deletion.
    await rm(join(home, 'lib'), { recursive: true });
    await git('-C', checkout, 'submodule', 'update', '-q', '--init');
    expect(await readFile(join(checkout, 'lib/file'), 'utf8')).toBe('changed\n');
  },
);
