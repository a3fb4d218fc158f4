/*
 * Fills new worktrees of real repositories through `fillCheckout`, then checks their files and the
 * settings that the repository and the worktree share.
 */
import { readlink, symlink } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import { testGit } from '../../../shared/testGit.ts';
import { newTestRepository } from '../../../shared/testRepository.ts';
import { fillCheckout } from './newCheckout.ts';

test('a device to which a committed link leads is never read', async () => {
  const { folder, commit, git } = await newTestRepository();
  // `fillCheckout` returns early if it finds no filters, and would then never come to the link.
  await git('config', 'filter.lfs.process', 'git-lfs filter-process');
  await symlink('/dev/zero', join(folder, 'a.bin'));
  await commit('first', { '.gitattributes': '*.bin filter=lfs\n' });
  const tree = join(newTestFolder(), 'tree');
  await fillCheckout(folder, ['worktree', 'add', '-q', tree], tree);
  expect(await readlink(join(tree, 'a.bin'))).toBe('/dev/zero');
});

test('a bare repository whose worktree has settings of its own stays bare', async () => {
  const { folder, commit } = await newTestRepository();
  await commit('first', { '.gitattributes': '*.x filter=own\n', 'a.x': 'stored\n' });
  const bare = join(newTestFolder(), 'shop.git');
  await testGit('/', ['clone', '-q', '--bare', folder, bare]);
  await testGit(bare, ['config', 'filter.own.smudge', 'tr a-z A-Z']);
  // The key is there but off. `ownSettings` moves `core.bare` to `config.worktree` before it
  // appends the key again as `true`, since the last value counts. Otherwise, `core.bare` would
  // apply to the new worktree too.
  await testGit(bare, ['config', 'extensions.worktreeConfig', 'false']);
  const tree = join(newTestFolder(), 'tree');
  await fillCheckout(bare, ['worktree', 'add', '-q', tree], tree);
  const isBare = (where: string) => testGit(where, ['rev-parse', '--is-bare-repository']);
  expect([await isBare(bare), await isBare(tree)]).toEqual(['true\n', 'false\n']);
  await testGit(tree, ['checkout', '-q', '-f', 'HEAD']);
  // If the smudge command had run, the file would contain `STORED`, and this would find nothing.
  expect(await testGit(tree, ['grep', '-h', 'stored'])).toBe('stored\n');
  expect(await testGit(tree, ['status', '--short'])).toBe('');
});
