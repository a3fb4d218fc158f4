/*
 * Checks that `writeLfsFiles` leaves a link alone whose name has the LFS filter. Reading
 * `/dev/zero` never ends, so following the link would hang the test.
 */
import { readlink, symlink } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { newTestRepository } from '../../../shared/testRepository.ts';
import { writeLfsFiles } from './lfs.ts';

test('a device to which a committed link leads is never read', async () => {
  const { folder, commit } = await newTestRepository();
  const link = join(folder, 'a.bin');
  await symlink('/dev/zero', link);
  await commit('first', { '.gitattributes': '*.bin filter=lfs\n' });
  await writeLfsFiles(folder);
  expect(await readlink(link)).toBe('/dev/zero');
});
