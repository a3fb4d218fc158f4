/*
 * Tests how git's settings bear on the sandbox: which values count as secret, whether pushes are
 * refused while fetching works, and which repositories are turned down before a run. The first
 * test only passes strings to `isSecret`. The others create a repository with one commit, change
 * its settings with its own git, and then open a sandbox on it or on a worktree of it.
 */
import { join } from 'node:path';

import { expect, it } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import { testRepositories } from '../../../shared/testRepository.ts';
import { isSecret } from '../git/secretSettings.ts';
import { openTestSandbox } from './testRunSandbox.ts';

const newRepository = testRepositories(({ commit }) => commit('first'));

it('a command with a password or a key in it is secret, and one that only formats isn’t', () => {
  const secret = [
    'openssl enc -aes-256-cbc -a -k hunter2',
    'openssl enc -aes-256-cbc -pass pass:hunter2',
    'gpg --batch --passphrase hunter2 -c',
    'sh -c "SOPS_AGE_KEY=AGE-1 sops -d /dev/stdin"',
    './encrypt --api-token=hunter2 %f',
    '7z a -si -so -phunter2 x',
  ];
  const open = [
    'python3 -m nbstripout',
    'git-lfs clean -- %f',
    'jq --sort-keys --indent 1 .',
    "sed -e 's/password=.*/password=/' -e s/key=.*/key=/",
    'git-crypt clean',
  ];
  const isSecretFilter = (value: string) => isSecret({ key: 'filter.x.clean', value });
  // The filter keeps the order, so one comparison shows that every secret value is found and no
  // open one is.
  expect([...secret, ...open].filter(isSecretFilter)).toEqual(secret);
  expect(isSecret({ key: 'core.sshcommand', value: 'sshpass -p hunter2 ssh' })).toBe(true);
});

it('nothing is pushed, however the command is worded, but fetching works', async () => {
  const { git } = await newRepository();
  const remote = newTestFolder();
  await git('clone', '-q', '--bare', '.', remote);
  // Both lead to the same folder, but only `mirror` gets a separate address for pushing.
  for (const name of ['origin', 'mirror']) await git('remote', 'add', name, remote);
  await git('config', 'remote.mirror.pushurl', remote);
  await git('config', 'push.followTags', 'false');
  const worktree = join(newTestFolder(), 'x');
  await git('worktree', 'add', '-q', worktree);
  const { command } = await openTestSandbox({ worktree });
  for (const push of [
    'p=push; git $p origin HEAD:refs/heads/x',
    "git 'push' mirror HEAD:refs/heads/x",
    `git -c alias.x=push x ${remote} HEAD:refs/heads/x`,
    `git -c remote.new.pushurl=${remote} "push" new HEAD:refs/heads/x`,
    'git "push" --no-follow-tags --no-signed mirror :main',
    `git send-pack ${remote} HEAD:refs/heads/x`,
    'p=push; env -u GIT_CONFIG_COUNT git -c push.followTags=no $p origin HEAD:refs/heads/x',
  ]) {
    // Git exits with 128 when it gives up with a fatal error. A push that the remote merely
    // rejects ends with 1.
    expect(await command(push), push).toMatchObject({ code: 128 });
  }
  const { stdout } = await command(`git fetch -q mirror; git branch -r; git ls-remote ${remote}`);
  // The pattern covers the whole output: the remote has no branch `x`, and `:main` hasn't deleted
  // `main`.
  expect(stdout).toMatch(/^ {2}mirror\/main\n\S+\tHEAD\n\S+\trefs\/heads\/main\n$/);
});

it('no run starts where git obeys a file that commands can write', async () => {
  const { git, folder } = await newRepository();
  // Counts from the folder of `.git/config`, so this is a file in the worktree. The later value
  // `more` is in `.git` and is accepted.
  await git('config', 'include.path', '../.gitconfig');
  await expect(openTestSandbox({ worktree: folder })).rejects.toThrow(
    /^Git's settings include .*\/\.gitconfig, /,
  );
  await git('config', 'include.path', 'more');
  await openTestSandbox({ worktree: folder });
});

it('no run starts where git keeps decrypted text', async () => {
  const { git, folder } = await newRepository();
  await git('config', 'diff.crypt.cachetextconv', 'true');
  await openTestSandbox({ worktree: folder });
  // The cache alone was accepted. It is refused once a filter of the same name decrypts files.
  await git('config', 'filter.crypt.smudge', 'decrypt');
  await expect(openTestSandbox({ worktree: folder })).rejects.toThrow(/^Git keeps the decrypted/);
});
