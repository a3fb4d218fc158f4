import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, it, vi } from 'vitest';

import { gitOutput, runGit } from './git.ts';
import { newTestFolder } from './testFolder.ts';

it('uses the folder’s own repository, and takes paths literally', async () => {
  const folder = newTestFolder();
  const other = newTestFolder();
  await gitOutput(other, ['init', '-q', '-b', 'other']);
  vi.stubEnv('GIT_DIR', join(other, '.git'));
  vi.stubEnv('GIT_INDEX_FILE', join(other, 'index'));

  await gitOutput(folder, ['init', '-q', '-b', 'own']);
  expect(await gitOutput(folder, ['symbolic-ref', '--short', 'HEAD'])).toBe('own\n');
  for (const name of ['[id]', 'i']) {
    await mkdir(join(folder, name));
    await writeFile(join(folder, name, 'page.tsx'), '');
  }
  const args = ['ls-files', '--others', '--', '[id]/page.tsx'];
  expect(await gitOutput(folder, args)).toBe('[id]/page.tsx\n');
});

it('fails with git’s own message, in English', async () => {
  const folder = newTestFolder();
  await expect(gitOutput(folder, ['log'])).rejects.toThrow('not a git repository');
  expect(await runGit(folder, ['log'])).toMatchObject({ code: 128 });
  await expect(gitOutput(join(folder, 'gone'), ['log'])).rejects.toThrow('ENOENT');
});
