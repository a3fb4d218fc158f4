import { readlink, symlink } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import { newTestRepository } from '../../../shared/testRepository.ts';
import { fillCheckout } from './newCheckout.ts';

test('a device to which a committed link leads is never read', async () => {
  const { folder, commit, git } = await newTestRepository();
  await git('config', 'filter.lfs.process', 'git-lfs filter-process');
  await symlink('/dev/zero', join(folder, 'a.bin'));
  await commit('first', { '.gitattributes': '*.bin filter=lfs\n' });
  const tree = join(newTestFolder(), 'tree');
  await fillCheckout(folder, ['worktree', 'add', '-q', tree], tree);
  expect(await readlink(join(tree, 'a.bin'))).toBe('/dev/zero');
});
