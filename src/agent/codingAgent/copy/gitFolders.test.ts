import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import { readGitDir } from './gitFolders.ts';

test('a pointer to a repository is only read if it can be a path', async () => {
  const root = newTestFolder();
  const lead = async (path: string) => {
    await writeFile(join(root, '.git'), `gitdir: ${path}\n`);
    return await readGitDir(root);
  };
  expect(await lead('../shop/.git')).toBe(join(root, '../shop/.git'));
  expect(await lead('a/'.repeat(50_000))).toBeUndefined();
});
