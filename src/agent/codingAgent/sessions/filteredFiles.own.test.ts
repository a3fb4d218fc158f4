import { existsSync, realpathSync } from 'node:fs';
import { chmod, copyFile, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { afterAll, beforeAll, expect, test } from 'vitest';

import { HAS_SANDBOX, TEST_SANDBOX } from '../../../../standins/sandbox/testSandbox.ts';
import { terminalPath } from '../../../shared/terminalPath.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { testGit } from '../../../shared/testGit.ts';
import { newTestRepository } from '../../../shared/testRepository.ts';
import { openTestSandbox } from '../sandbox/testRunSandbox.ts';
import { codingDraft } from './testSessions.ts';
import { createWorkFolder } from './workFolder.ts';

/** Encrypts with a key that only the engineer's own checkout has. */
const GIT_CRYPT = '[ -e "$(git rev-parse --git-dir)/git-crypt/key" ] && tr a-z n-za-m';

/** Outside the sandbox, this leaves a mark. */
const STRIP = 'touch ~/outside 2> /dev/null; sed s/secret/-/';

/**
 * With `required`, git fails when the filter does, instead of quietly storing the file unfiltered.
 */
const LFS = { process: 'git-lfs filter-process', required: 'true' };
/**
 * Matches the pointer that stands for a large file. The test also compares `shown` with this very
 * object to recognise the case where the content is missing.
 */
const name = /^oid sha256:/;

/** What the worktree shows, and what a command can commit there after a change. */
const REPOSITORIES = [
  {
    name: 'large files',
    driver: 'lfs',
    settings: LFS,
    scope: '--local',
    shown: /^secret 1\n$/,
    committed: name,
  },
  {
    name: 'large files that the engineer lacks',
    driver: 'lfs',
    settings: LFS,
    scope: '--global',
    shown: name,
    committed: name,
  },
  {
    name: 'encrypted files',
    driver: 'own',
    settings: { clean: '"git-crypt" clean', smudge: '"git-crypt" smudge', required: 'true' },
    scope: '--local',
    shown: /^frperg 1\n$/,
    committed: /^frperg 1\n/,
  },
  {
    name: 'files that the engineer alone can decrypt',
    driver: 'own',
    settings: { clean: '"git-crypt" clean', smudge: '"git-crypt" smudge' },
    scope: '--global',
    shown: /^frperg 1\n$/,
    committed: /^frperg 1\n/,
  },
  {
    name: 'a program of the repository',
    driver: 'own',
    settings: { clean: './strip.sh', smudge: 'cat' },
    scope: '--local',
    shown: /^- 1\n$/,
    committed: /^- 2\n/,
  },
  {
    name: 'a program of the engineer',
    driver: 'own',
    settings: { clean: 'sh ~/bin/strip %f' },
    scope: '--global',
    shown: /^a\.x 1\n$/,
    committed: /^a\.x 2\n/,
  },
] as const;

/**
 * A copy, because `process.env` itself is changed below.
 */
const before = { ...process.env };
let home: string;

beforeAll(async () => {
  // The real path matters where `/var` is a link, as on a Mac, since rules for paths and git's own
  // output would otherwise disagree.
  home = await mkdtemp(join(realpathSync('/var/tmp'), 'kelvo-filters-'));
  const bin = join(home, 'bin');
  await mkdir(bin, { recursive: true });
  // As on a Mac, where programs are often only in the terminal's search path.
  const shell = `PATH=${bin}:$PATH; eval "$2"`;
  // The sandbox hides the folder for temporary files, where this repository may be.
  const lfs = join(bin, 'largeFiles.mjs');
  await copyFile(join(import.meta.dirname, '../../../../standins/repository/largeFiles.mjs'), lfs);
  const programs = {
    'git-lfs': `exec node ${lfs} "$@"`,
    'git-crypt': GIT_CRYPT,
    strip: 'sed "s/secret/$1/"',
    shell,
  };
  for (const [name, text] of Object.entries(programs)) {
    await writeFile(join(bin, name), `#!/bin/bash\n${text}\n`);
    await chmod(join(bin, name), 0o700);
  }
  Object.assign(process.env, { HOME: home, SHELL: join(bin, 'shell') });
});

afterAll(async () => {
  Object.assign(process.env, before);
  await rm(home, { recursive: true, force: true });
});

test.skipIf(!HAS_SANDBOX).each(REPOSITORIES)(
  'a new worktree is clean, and no file is committed without its filter: $name',
  async ({ name: kind, driver, settings, scope, shown, committed }) => {
    // Written anew for each case, which removes the global filters of the case before.
    await writeFile(join(home, '.gitconfig'), '[user]\nname = Åse Berg\nemail = a@example.com\n');
    const { folder, write } = await newTestRepository(join(home, kind));
    const PATH = (await terminalPath()) ?? '';
    const engineers = (where: string, ...args: string[]) => testGit(where, args, { env: { PATH } });
    // The key lies in the main checkout's git folder. A worktree has a git folder of its own
    // without that key, so `git-crypt` fails there and the file stays encrypted.
    await write({
      '.git/git-crypt/key': 'hidden',
      '.gitattributes': `*.x filter=${driver}\n`,
      'strip.sh': `#!/bin/sh\n${STRIP}\n`,
      'a.x': 'secret 1\n',
    });
    await chmod(join(folder, 'strip.sh'), 0o700);
    for (const [key, value] of Object.entries(settings)) {
      await engineers(folder, 'config', scope, `filter.${driver}.${key}`, value);
    }
    await engineers(folder, 'add', '-A');
    await engineers(folder, 'commit', '-qm', 'first');
    // Adding the files may have run `strip.sh` outside the sandbox on the engineer's behalf.
    // Without its mark, the check further down sees just what happens from here on.
    await rm(join(home, 'outside'), { force: true });
    // Removes the stored contents, so that the worktree can show nothing but the pointer.
    if (shown === name) await rm(join(folder, '.git/lfs'), { recursive: true });

    const draft = codingDraft({ repoPath: folder, worktreeName: 'x' });
    const { worktreePath } = await createWorkFolder(join(home, 'coding', kind), [], draft, 'x');
    expect(await readFile(join(worktreePath, 'a.x'), 'utf8')).toMatch(shown);
    expect(await engineers(worktreePath, 'status', '--short')).toBe('');

    const options = { worktree: worktreePath, sandboxExec: TEST_SANDBOX, shellPath: PATH };
    const { command, run: runOwn } = await openTestSandbox(options);
    const run = async (text: string) => (await command(text)).stdout;
    expect(await run('cat a.x')).toMatch(shown);
    // A new modification time makes git compare the content again, which runs the filter. No
    // output means that the result equals what is committed.
    expect(await run('touch a.x; git status --short; git add -A; git diff HEAD')).toBe('');
    expect(await run(`cat ${folder}/.git/git-crypt/key 2> /dev/null`)).toBe('');
    await run('echo secret 2 > a.x');
    expect(await runOwn('git diff')).toContain('+++ b/a.x');
    // `new.x` is staged but never committed, since adding a file is enough to write its content
    // into the repository.
    await run('git commit -qam second; echo secret 3 > new.x; git add new.x');
    // For the encrypted kinds this is still `frperg 1`: without the key, `secret 2` gets into the
    // commit neither plain nor encrypted. The other kinds commit the changed file in its filtered
    // form.
    expect(await engineers(worktreePath, 'cat-file', '-p', 'HEAD:a.x')).toMatch(committed);
    expect(existsSync(join(home, 'outside'))).toBe(false);
    // Lists all objects, including those that no commit refers to, so the staged `new.x` is
    // covered too.
    const objects = ['cat-file', '--batch-all-objects', '--batch'];
    const blobs = (await engineers(folder, ...objects)).replaceAll(STRIP, '');
    expect(blobs).not.toMatch(/secret [123]/);
  },
);

/** Opens the sandbox in a worktree whose secrets have changed on the main branch. */
async function openEncrypted(name: string) {
  const { folder, git, commit } = await newTestRepository(join(home, name));
  // The filters just test whether this file exists, so it can be empty.
  await writeFile(join(home, '.key'), '');
  // What is encrypted has another length.
  await git('config', 'filter.secrets.clean', '[ -e ~/.key ] && tr a-z n-za-m | sed s/^/-/');
  // Undoes the other filter: `-frperg` becomes `-secret` and then `secret`.
  await git('config', 'filter.secrets.smudge', '[ -e ~/.key ] && tr n-za-m a-z | sed s/^-//');
  await git('config', 'filter.secrets.required', 'true');
  await commit('first', { '.gitattributes': '*.x filter=secrets\n', 'a.x': 'secret\n' });
  const draft = codingDraft({ repoPath: folder, worktreeName: 'x' });
  const { worktreePath } = await createWorkFolder(join(home, 'coding', name), [], draft, 'x');
  // The main branch moves on after the worktree was made, so a merge there brings one changed and
  // one new encrypted file.
  await commit('second', { 'a.x': 'second secret\n', 'new.x': 'new secret\n' });
  const options = { worktree: worktreePath, sandboxExec: TEST_SANDBOX };
  const engineers = (...args: string[]) => testGit(worktreePath, args);
  return { folder, worktreePath, engineers, ...(await openTestSandbox(options)) };
}

test.skipIf(!HAS_SANDBOX)(
  'whoever merges encrypted files, nobody reads them there, and none is encrypted twice',
  async () => {
    for (const who of ['engineer', 'agent']) {
      const { folder, engineers, command } = await openEncrypted(who);
      if (who === 'engineer') await engineers('merge', '-q', 'main');
      else await command('git merge -q main');
      // These are `second secret` and `new secret` in encrypted form, whoever merged.
      expect((await command('cat *.x')).stdout).toBe('-frpbaq frperg\n-arj frperg\n');
      // Touching the files makes git filter them again. Any output would mean that encrypted text
      // had been taken for plain text and encrypted once more.
      expect((await command('touch *; git status --short; git add -A')).stdout).toBe('');
      expect(await engineers('status', '--short')).toBe('');
      await engineers('reset', '-q', '--hard', 'HEAD~1');
      // In their own checkout, everything is as before.
      expect(await readFile(join(folder, 'a.x'), 'utf8')).toBe('second secret\n');
      expect(await testGit(folder, ['status', '--short'])).toBe('');
    }
  },
);

test.skipIf(!HAS_SANDBOX)('what the engineer adds in a worktree is encrypted', async () => {
  const { worktreePath, engineers } = await openEncrypted('added');
  await writeFile(join(worktreePath, 'a.x'), 'changed there\n');
  await writeFile(join(worktreePath, 'b.x'), 'added there\n');
  // As if somebody had once added it before it had to be encrypted.
  await engineers('hash-object', '-w', '--no-filters', 'b.x');
  // The plain text of `b.x` is already an object in the repository, and that must not make it
  // count as encrypted.
  await engineers('add', '-A');
  expect(await engineers('cat-file', '-p', ':a.x')).toBe('-punatrq gurer\n');
  expect(await engineers('cat-file', '-p', ':b.x')).toBe('-nqqrq gurer\n');
  // Neither in the index nor in the last commit.
  await engineers('restore', '--source=main', 'a.x');
  // The file now holds `-frpbaq frperg`, which is encrypted already and has to be stored as it is.
  // Another round would make it `--second secret`.
  await engineers('add', 'a.x');
  expect(await engineers('cat-file', '-p', ':a.x')).toBe('-frpbaq frperg\n');
  // As on a full disk.
  const bin = newTestFolder();
  // Comes first in the search path, passes on three bytes and fails. Adding `c.x` must then fail
  // too, or a truncated file would be stored.
  await writeFile(join(bin, 'cat'), '#!/bin/sh\nhead -c 3\nexit 1\n', { mode: 0o700 });
  await writeFile(join(worktreePath, 'c.x'), 'cut off\n');
  const env = { PATH: `${bin}:${process.env['PATH']}` };
  await expect(testGit(worktreePath, ['add', 'c.x'], { env })).rejects.toThrow('c.x');
});

test.skipIf(!HAS_SANDBOX)('files that are encrypted later stay so in a worktree', async () => {
  const { folder, git, commit } = await newTestRepository(join(home, 'later'));
  await git('config', '--global', 'filter.later.clean', 'tr a-z n-za-m');
  await git('config', '--global', 'filter.later.smudge', 'tr n-za-m a-z');
  await commit('first', { a: 'a\n' });
  const draft = codingDraft({ repoPath: folder, worktreeName: 'x' });
  // At this point no file uses the filter. The attributes arrive with the merge, so the worktree
  // has to be prepared for filters that are merely configured.
  const { worktreePath } = await createWorkFolder(join(home, 'coding/later'), [], draft, 'x');
  await commit('second', { '.gitattributes': '*.x filter=later\n', 'a.x': 'secret\n' });
  await testGit(worktreePath, ['merge', '-q', 'main']);
  expect(await readFile(join(worktreePath, 'a.x'), 'utf8')).toBe('frperg\n');
});

/** Filters, with whether the engineer has them for all repositories, whether this one uses them, and the outcome. */
const FILTERS = [
  ['stays open', { process: 'annex', clean: 'cat', smudge: 'cat' }, '--global', '*.x', false],
  ['contains a password', { clean: 'openssl enc -k hunter2' }, '--global', '*.x', false],
  [
    'has a password elsewhere',
    { clean: 'transcrypt', smudge: 'transcrypt' },
    '--local',
    '*.x',
    false,
  ],
  ['belongs to other repositories', { process: 'annex' }, '--global', '*.y', true],
  ['has a key of its own', { clean: 'git-crypt', smudge: 'git-crypt' }, '--local', '*.x', true],
  ['only formats', { clean: 'nbstripout', smudge: 'cat' }, '--local', '*.x', true],
  ['stores large files', LFS, '--global', '*.x', true],
] as const;

test.each(FILTERS)(
  'a repository with a filter that %s',
  async (kind, filter, scope, files, isFine) => {
    // Removes the global filters of earlier cases. The password is there in each case, so it can't
    // be the reason for a refusal by itself: it matters for the filter whose program has the same
    // name as its section.
    await writeFile(join(home, '.gitconfig'), '[transcrypt]\npassword = hunter2\n');
    const { folder, git, commit } = await newTestRepository(join(home, kind));
    // Committed before the filter is configured, so git stores the file as it is and needs none of
    // the programs named above.
    await commit('first', { '.gitattributes': `${files} filter=own\n`, 'a.x': 'a\n' });
    for (const [key, value] of Object.entries(filter)) {
      await git('config', scope, `filter.own.${key}`, value);
    }
    const workspace = join(home, 'coding', kind);
    const draft = codingDraft({ repoPath: folder, worktreeName: 'x' });
    // Not awaited yet, because the outcome may be a rejection that the test expects.
    const created = createWorkFolder(workspace, [], draft, 'x');
    if (isFine) await created;
    else await expect(created).rejects.toThrow(/^The agent can't work in this .* filter "own"\.$/);
    // A refusal must leave nothing behind, neither the folder nor a branch. The `+` is git's mark
    // for a branch that is checked out in another worktree.
    expect(existsSync(workspace)).toBe(isFine);
    expect(await git('branch', '--list', 'kelvo/*')).toBe(isFine ? '+ kelvo/x\n' : '');
  },
);
