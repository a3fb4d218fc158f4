/*
 * Runs real git commands on throwaway repositories to check what happens to a worktree's
 * submodules, from `addSubmodules` through `passOnCommits` to `removeWorkFolder`. A typical test
 * adds submodules to `checkout`, commits, calls `startSession`, works in the worktree with `run`,
 * and then looks at what the engineer's repositories hold. The helpers share `home`, `checkout`,
 * `worktree` and `submodules`, and `session` builds its record from their values at that moment.
 * So `startSession` has to come before anything that calls `session`, and a test that moves the
 * checkout assigns the new path first.
 */
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, test } from 'vitest';

import {
  HAS_SANDBOX,
  newTestHome,
  TEST_SANDBOX,
} from '../../../../standins/sandbox/testSandbox.ts';
import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { testGit } from '../../../shared/testGit.ts';
import { testRepositories } from '../../../shared/testRepository.ts';
import type { CodingSubmodule } from '../record/codingSession.ts';
import { createInWorktree } from '../sandbox/inWorktree.ts';
import { openTestSandbox } from '../sandbox/testRunSandbox.ts';
import { addSubmodules } from './addSubmodules.ts';
import { passOnCommits, relinkSubmodules } from './submoduleCommits.ts';
import { codingDraft, codingSession } from './testSessions.ts';
import { createWorkFolder, removeWorkFolder } from './workFolder.ts';

/**
 * Two commits are the least that the tests need: a clone with depth 1 leaves one out, and a rebase
 * onto `HEAD^` needs a parent. A fresh clone has `second` in `file`.
 */
const newRepository = testRepositories(async ({ commit }) => {
  await commit('first', { file: 'first\n' });
  await commit('second', { file: 'second\n' });
});

/** The engineer's checkout with the submodule `lib`. */
const newCheckoutWithLib = testRepositories(async ({ folder, commit: commitAll }) => {
  const lib = await newRepository();
  await commitAll('first', { file: 'first\n' });
  await addTo(folder, lib.folder, 'lib');
  await commitAll('with a submodule');
});

/** Contains the engineer's checkout `shop`, and `lib`, which becomes its submodule `vendor/my lib`. */
let home: string;
/**
 * Some tests assign another path, for a second checkout or one that has moved.
 */
let checkout: string;
/**
 * Only a path until the worktree is added. Its last part, `fix`, becomes the name of git's own
 * folder for it, `.git/worktrees/fix`.
 */
let worktree: string;
let sandboxExec: string;
beforeEach(async () => {
  home = newTestHome();
  sandboxExec = HAS_SANDBOX ? TEST_SANDBOX : await makeUnguardedSandbox(newTestFolder());
  checkout = join(home, 'shop');
  worktree = join(home, 'worktrees/fix');
  for (const name of ['deep', 'lib', 'shop']) await newRepository(join(home, name));
});

/**
 * They go with each command as `-c` options, so no settings file changes. By default git refuses
 * to clone a submodule from a local path, which `protocol.file.allow` permits. With
 * `submodule.recurse`, commands such as `checkout` also change the submodules.
 */
const SETTINGS = [
  'user.name=Åse Berg',
  'user.email=aase@example.com',
  'protocol.file.allow=always',
  'submodule.recurse=true',
];
const git = (folder: string, ...args: string[]) =>
  testGit(folder, [...SETTINGS.flatMap((setting) => ['-c', setting]), ...args]);

/**
 * Stages everything in the folder, so submodules added before are part of the commit too. The
 * content is also the message, and has to differ from what is there if nothing else has changed,
 * since git rejects an empty commit.
 */
async function commit(folder: string, content: string): Promise<void> {
  await writeFile(join(folder, 'file'), `${content}\n`);
  await git(folder, 'add', '-A');
  await git(folder, 'commit', '-qm', content);
}

/**
 * Takes options, then the URL, then the path. A checkout without a remote resolves `../lib`
 * against its own folder, which gives `lib` in `home`.
 */
const addTo = (folder: string, ...args: string[]) => git(folder, 'submodule', 'add', '-q', ...args);

/**
 * What `addSubmodules` has returned, as the session's record keeps it for `passOnCommits` and
 * `relinkSubmodules`.
 */
let submodules: readonly CodingSubmodule[];

/**
 * Branches off whatever `checkout` has committed, so submodules have to be committed before.
 * Returns the notes, which are empty if every submodule could be filled.
 */
async function startSession(): Promise<readonly string[]> {
  await git(checkout, 'worktree', 'add', '-q', '-b', 'kelvo/fix', worktree);
  const added = await addSubmodules(checkout, worktree);
  submodules = added.submodules;
  return added.notes;
}

/**
 * A function, so that each call sees the present `checkout` and `submodules`.
 */
const session = () =>
  codingSession({ repoPath: checkout, worktreePath: worktree, branch: 'kelvo/fix', submodules });

const passOn = () => passOnCommits(session(), createInWorktree({ sandboxExec }));

/** Runs a command in a run of its own, and returns what it writes. */
async function run(command: string): Promise<string> {
  const sandbox = await openTestSandbox({ worktree, sandboxExec });
  const { stdout, stderr } = await sandbox.command(`${IDENTITY}\n${command}`);
  await sandbox.close();
  // The notes follow the output, so a test that expects exactly `second\n` also proves that
  // nothing went to stderr and that no commits stayed behind.
  return [stdout, stderr, ...(await passOn())].join('');
}

/**
 * git doesn't commit without an identity. The variables are exported so that git sees them in
 * subshells too.
 */
const IDENTITY =
  'export GIT_AUTHOR_NAME=Run GIT_AUTHOR_EMAIL= GIT_COMMITTER_NAME=Run GIT_COMMITTER_EMAIL=';

/**
 * Commits have to be passed on first, since the submodules' repositories go away with the
 * worktree. An empty list means that nothing would be lost.
 */
async function deleteSession(): Promise<void> {
  expect(await passOn()).toEqual([]);
  await removeWorkFolder(home, session());
}

/**
 * The space and the slash show whether paths survive the shell scripts and nested folders.
 */
const PATH = 'vendor/my lib';

const REPOSITORIES: readonly [what: string, add: () => Promise<unknown>, path?: string][] = [
  ['with another name', () => addTo(checkout, '--name', 'some/lib', '../lib', PATH)],
  [
    'inside another one',
    async () => {
      // `lib` has to commit `deep` before the checkout adds `lib`. Adding clones only `lib`
      // itself, so the recursive update then fetches `deep`.
      await addTo(join(home, 'lib'), '../deep', 'deep');
      await commit(join(home, 'lib'), 'with a submodule');
      await addTo(checkout, '../lib', PATH);
      await git(checkout, 'submodule', 'update', '-q', '--init', '--recursive');
    },
    `${PATH}/deep`,
  ],
  [
    'with its repository inside',
    async () => {
      // git adopts a clone that is already at the path, and so its repository stays in `.git`
      // there instead of moving to `.git/modules`.
      await git(home, 'clone', '-q', join(home, 'lib'), join(checkout, PATH));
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
      // From here on, a linked worktree plays the engineer's checkout. git keeps its submodules
      // under `.git/worktrees/second/modules`, not `.git/modules`.
      await git(checkout, 'worktree', 'add', '-q', '-b', 'second', join(home, 'second'));
      checkout = join(home, 'second');
      await addTo(checkout, join(home, 'lib'), PATH);
    },
  ],
];

test.each(REPOSITORIES)(
  'a submodule %s is there without a network, and its commits outlive the session',
  async (_what, add, path = PATH) => {
    await add();
    await commit(checkout, 'with submodules');
    // Without the sources nothing can be cloned or fetched, so all that follows has to come from
    // the checkout's repositories.
    for (const name of ['deep', 'lib']) await rm(join(home, name), { recursive: true });
    // The settings, the branch and the open changes of the engineer's submodule, which a session
    // must leave alone.
    const state = async () => [
      await git(join(checkout, path), 'config', '--local', '--list'),
      await git(join(checkout, path), 'status', '-b', '--porcelain'),
    ];
    const before = await state();

    expect(await startSession()).toEqual([]);
    // Only `cat file` may print something. The commit in `PATH` records the inner submodule if
    // there is one. Otherwise it has nothing to commit, and its words go to `/dev/null`. The last
    // line leaves an untracked file behind.
    expect(
      await run(`
        # Through a second name, a command could change the engineer's files.
        find "$(git rev-parse --git-path modules)" -type f -links +1
        git submodule update --init --recursive
        (cd '${path}' && cat file && echo changed > file && git commit -qam changed)
        (cd '${PATH}' && git add -A && git commit -qm recorded > /dev/null)
        git add -A && git commit -qm recorded
        git status --porcelain
        echo unfinished > '${path}/new'`),
    ).toBe('second\n');
    expect(await git(worktree, 'submodule', 'update', '--recursive')).toBe('');
    // The submodule is still on the session's branch. If the recorded commit weren't the one
    // checked out, the update would have detached it.
    expect(await git(join(worktree, path), 'status', '--porcelain', '-b')).toBe(
      '## kelvo/fix\n?? new\n',
    );
    expect(await state()).toEqual(before);

    await git(checkout, 'merge', '-q', 'kelvo/fix');
    // This finds the commit only because `run` has already passed it on to the engineer's
    // repository.
    await git(checkout, 'submodule', 'update', '-q', '--recursive');
    await deleteSession();
    expect(existsSync(worktree)).toBe(false);
    expect(await readFile(join(checkout, path, 'file'), 'utf8')).toBe('changed\n');
  },
);

test('submodules that the engineer lacks stay empty, and git still works there', async () => {
  await addTo(checkout, join(home, 'lib'), 'unknown');
  await addTo(checkout, '../deep', 'outdated');
  await commit(checkout, 'with submodules');
  await git(checkout, 'submodule', 'deinit', '-q', 'unknown');
  // Forty digits that no repository has. The note is expected to show the first ten, `c0ffee0000`.
  const later = 'c0ffee'.padEnd(40, '0');
  // `160000` is the mode of a submodule's entry. git doesn't check that its commit exists.
  await git(checkout, 'update-index', '--cacheinfo', `160000,${later},outdated`);
  await git(checkout, 'commit', '-qm', 'a commit that was never fetched');

  expect(await startSession()).toEqual([expect.stringMatching(/outdated is empty.* c0ffee0000 /)]);
  expect(await run('echo > new; git add -A && git commit -qm new; git status --short')).toBe('');
  // Only `new` is in the commit, so `git add -A` hasn't taken the empty folders for removed
  // submodules.
  expect(await git(worktree, 'show', '--format=%s', '--name-only')).toBe('new\n\nnew\n');
  expect(await readdir(join(worktree, 'outdated'))).toEqual([]);

  await deleteSession();
  expect(existsSync(worktree)).toBe(false);
});

test.each([
  ['a name that leads out of its folder', '../../../../planted', 'zlib'],
  ['a name inside another repository', 'lib/objects', 'zlib'],
  ['a path behind a link', 'secret', 'linked/lib'],
])('nothing is read or written elsewhere because of %s', async (_what, name, path) => {
  await addTo(checkout, '--name', 'lib', '../lib', 'lib');
  const head = (await git(join(home, 'lib'), 'rev-parse', 'HEAD')).trim();
  // In each row, `path` leads to a real repository in the checkout, either this clone or, through
  // the link, `private/lib`. Going by the path alone would find it.
  await git(home, 'clone', '-q', join(home, 'lib'), join(checkout, 'zlib'));
  await mkdir(join(home, 'private'));
  await git(home, 'clone', '-q', join(home, 'lib'), join(home, 'private/lib'));
  // git would run the command in an `ext::` URL, and `ran` would show that.
  await writeFile(
    join(checkout, '.gitmodules'),
    `[submodule "lib"]\npath = lib\n[submodule "${name}"]\npath = ${path}\nurl = "ext::touch ${home}/ran"\n`,
  );
  await git(checkout, 'config', `submodule.${name}.active`, 'true');
  await git(checkout, 'update-index', '--add', '--cacheinfo', `160000,${head},${path}`);
  await git(checkout, 'add', '.gitmodules');
  await git(checkout, 'commit', '-qm', 'from a colleague');
  // The link isn't committed, so in the worktree `linked/lib` is an ordinary, empty folder.
  await symlink(join(home, 'private'), join(checkout, 'linked'));

  await startSession();
  expect(await readFile(join(worktree, 'lib/file'), 'utf8')).toBe('second\n');
  expect(await readdir(join(worktree, path))).toEqual([]);
  expect(await readdir(join(checkout, '.git/worktrees/fix/modules'))).toEqual(['lib']);
  expect(existsSync(join(home, 'ran'))).toBe(false);
});

// The last value is the place in `home` to which the folder is renamed before it serves as the
// checkout.
test.each([
  ['a project', 'scratch', 'coding/scratch/x'],
  ['a project that has moved', 'scratch', 'x'],
  ['a worktree that has moved', 'repo', 'x'],
] as const)('no program runs that a command has named in submodules of %s', async (...kind) => {
  const [_what, target, place] = kind;
  const repoPath = target === 'repo' ? checkout : null;
  const draft = codingDraft({ target, repoPath, worktreeName: 'x' });
  const { worktreePath } = await createWorkFolder(join(home, 'coding'), [], draft, 'x');
  const { command } = await openTestSandbox({ worktree: worktreePath, sandboxExec });
  // In a partial clone, git fetches an object that it lacks from the promisor remote, and starts
  // the `uploadPack` program for that. Merely looking up a missing commit would therefore create
  // `ran`.
  const settings = {
    'core.repositoryFormatVersion': 1,
    'extensions.partialClone': 'far',
    'remote.far.url': '.',
    'remote.far.promisor': true,
    'remote.far.uploadPack': `touch ${home}/ran;`,
  };
  const set = Object.entries(settings).map(([key, value]) => `git -C lib config ${key} '${value}'`);
  await command(
    [
      'git init -q lib',
      ...set,
      'modules=$(git rev-parse --git-dir)/modules',
      'mkdir $modules',
      'cp -r lib/.git $modules/lib',
    ].join('&&'),
  );
  checkout = join(home, place);
  await rename(worktreePath, checkout);
  await git(checkout, 'worktree', 'repair');
  const url = join(home, 'lib');
  // A commit that the repository made by the command lacks, since that one is empty.
  const missing = (await git(url, 'rev-parse', 'HEAD')).trim();
  await git(checkout, 'config', '--file', '.gitmodules', 'submodule.lib.path', 'lib');
  await git(checkout, 'config', '--file', '.gitmodules', 'submodule.lib.url', url);
  await git(checkout, 'update-index', '--add', '--cacheinfo', `160000,${missing},lib`);
  await git(checkout, 'add', '.gitmodules');
  await git(checkout, 'commit', '-qm', 'with a submodule');
  expect(await startSession()).toHaveLength(1);
  await git(worktree, 'submodule', '--quiet', 'update', '--init');
  // Gives `passOn` a commit that the engineer's side can't have yet, so git has to look for a
  // missing object there.
  await commit(join(worktree, 'lib'), 'third');
  await passOn();
  expect(existsSync(join(home, 'ran'))).toBe(false);
});

test('a submodule is never written through a link', async () => {
  await addTo(checkout, '../lib', PATH);
  await commit(checkout, 'with a submodule');
  // Not `startSession`, because the link has to be in place before `addSubmodules` runs.
  await git(checkout, 'worktree', 'add', '-q', worktree);
  await rm(join(worktree, 'vendor'), { recursive: true });
  await symlink(join(checkout, 'vendor'), join(worktree, 'vendor'));
  await writeFile(join(checkout, PATH, 'open'), '');
  expect((await addSubmodules(checkout, worktree)).notes).toHaveLength(1);
  // The untracked file is still there and nothing else has changed, so the checkout's submodule
  // wasn't emptied or overwritten through the link.
  expect(await git(join(checkout, PATH), 'status', '--porcelain')).toBe('?? open\n');
});

test('no other repository becomes a submodule because a commit names its folder', async () => {
  await addTo(checkout, join(home, 'lib'), 'lib');
  await commit(checkout, 'with a submodule');
  // The engineer's own clone, which merely lies where the colleague's commit will put the
  // submodule `lib`.
  await git(checkout, 'clone', '-q', join(home, 'deep'), 'private');
  await git(checkout, 'checkout', '-q', '-b', 'from-a-colleague');
  await git(checkout, 'config', '--file', '.gitmodules', 'submodule.lib.path', 'private');
  await git(checkout, 'add', '.gitmodules', 'private');
  await git(checkout, 'commit', '-qm', 'moved');
  // Goes back to `main` without touching folders: first HEAD, then the index, then `.gitmodules`
  // alone. `private` stays in the checkout.
  await git(checkout, 'symbolic-ref', 'HEAD', 'refs/heads/main');
  await git(checkout, 'read-tree', 'HEAD');
  await git(checkout, 'checkout', '-q', 'HEAD', '--', '.gitmodules');
  await git(checkout, 'worktree', 'add', '-q', worktree, 'from-a-colleague');
  expect(await addSubmodules(checkout, worktree)).toEqual({
    submodules: [],
    notes: [expect.stringContaining('private is empty')],
  });
  expect(await readdir(join(worktree, 'private'))).toEqual([]);
});

// The commits are in the worktree's git folder, so they can be found without the submodule's own
// folder. In the last row `false` fails, which stops the rebase with a detached HEAD.
test.each([
  ['has removed it', 'rm -rf lib; ln -s .. lib'],
  ['has moved it', 'mv lib moved'],
  ['is in the middle of a rebase', 'cd lib; git rebase -x false HEAD^ 2> /dev/null'],
])('a submodule’s commits and stashes are kept even if a command %s', async (_what, command) => {
  checkout = (await newCheckoutWithLib(join(home, 'with-lib'))).folder;
  await startSession();
  await run(
    `(cd lib; echo stashed > file; git stash -q; echo changed > file; git commit -qam changed); ${command}`,
  );
  await deleteSession();
  // Lists just the tips of the session's branches. The stash isn't on a branch in the worktree, so
  // `takeCommits` names one `kelvo/fix.stash` for it.
  const list = ['log', '--no-walk', '--branches=kelvo/*', '--format=%s'];
  const kept = (await git(join(checkout, 'lib'), ...list)).split('\n');
  expect(kept).toEqual(
    expect.arrayContaining(['changed', expect.stringMatching(/^WIP on kelvo\/fix/)]),
  );
});

test('commits are kept if the engineer moves their repository', async () => {
  checkout = (await newCheckoutWithLib(join(home, 'with-lib'))).folder;
  await startSession();
  const moved = join(home, 'moved');
  await rename(checkout, moved);
  checkout = moved;
  await git(moved, 'worktree', 'repair');
  await git(moved, 'worktree', 'repair', worktree);
  // Comes after the repairs, since the script first asks git in the worktree for its folder, and
  // needs the new `checkout` only through them.
  await relinkSubmodules(session(), createInWorktree({ sandboxExec }));
  await run('(cd lib; echo changed > file; git commit -qam changed); git commit -qam recorded');
  expect(await git(worktree, 'status', '--porcelain')).toBe('');
  await deleteSession();
  const kept = await git(join(moved, 'lib'), 'log', '-1', '--format=%s', 'kelvo/fix');
  expect(kept).toBe('changed\n');
});

test('no commit comes out that git would refuse from a server', async () => {
  // The commit is put together from single objects because `git add` doesn't take a folder named
  // `.git`. `index-pack --strict` compares that name in any letter case, so it refuses `.GIT` and
  // the whole pack.
  checkout = (await newCheckoutWithLib(join(home, 'with-lib'))).folder;
  await startSession();
  // Its files would be the settings of whoever checks it out.
  const words = await run(`cd lib
    blob=$(echo '[core] fsmonitor = evil' | git hash-object -w --stdin)
    inner=$(printf '100644 blob %s\\tconfig\\n' $blob | git mktree)
    tree=$(printf '040000 tree %s\\t.GIT\\n' $inner | git mktree)
    git update-ref HEAD $(git commit-tree -m evil $tree)`);
  expect(words).toContain('Commits in the submodule lib are only in the worktree.');
  expect(await git(join(checkout, 'lib'), 'branch', '--list', 'kelvo/*')).toBe('');
  // Lists objects that nothing leads to as well, so this also rules out leftovers of the refused
  // pack.
  const objects = ['cat-file', '--batch-all-objects', '--batch'];
  expect(await git(join(checkout, 'lib'), ...objects)).not.toContain('evil');
});

test('a submodule that only the worktree has is kept when the session is deleted', async () => {
  await addTo(checkout, join(home, 'lib'), 'lib');
  await commit(checkout, 'with a submodule');
  await git(checkout, 'submodule', 'deinit', '-q', 'lib');
  await rm(join(checkout, '.git/modules'), { recursive: true });
  await startSession();
  // `--init` writes the URL to the settings that the worktree shares with the checkout. There
  // `submodulesOf` finds the submodule, which the session's start couldn't record.
  await git(worktree, 'submodule', 'update', '-q', '--init');
  await run('(cd lib; echo changed > file; git commit -qam changed); git commit -qam recorded');
  await git(checkout, 'merge', '-q', 'kelvo/fix');
  await deleteSession();
  await rm(join(home, 'lib'), { recursive: true });
  // With the source gone, this relies on the repository that `createRepository` has made in the
  // checkout's `.git/modules`.
  await git(checkout, 'submodule', 'update', '-q', '--init');
  expect(await readFile(join(checkout, 'lib/file'), 'utf8')).toBe('changed\n');
});
