import { symlink } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { newTestRepository } from '../../../shared/testRepository.ts';
import { writeLfsFiles } from './lfs.ts';

test('a device to which a committed link leads is never read', async () => {
  const { folder, git, commit } = await newTestRepository();
  await symlink('/dev/zero', join(folder, 'a.bin'));
  await commit('first', { '.gitattributes': '*.bin filter=lfs\n' });
  await writeLfsFiles(folder);
  expect(await git('ls-files', ':(attr:filter=lfs)')).toBe('a.bin\n');
});
