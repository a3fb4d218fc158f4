import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import { writeFile } from './files.ts';

test('a file that can’t be written completely stays as it was', async () => {
  const folder = newTestFolder();
  const [old, added] = [join(folder, 'old'), join(folder, 'new')];
  writeFileSync(old, 'the engineer’s');
  /** Files can't be longer than a kilobyte here. */
  const run: Parameters<typeof writeFile>[0] = async (script, { args = [], input } = {}) => {
    const limited = `trap '' XFSZ; ulimit -f 1; ${script}`;
    const { status, stderr } = spawnSync('sh', ['-c', limited, 'sh', ...args], {
      input,
      encoding: 'utf8',
    });
    if (status !== 0) throw new Error(stderr);
    return '';
  };
  for (const path of [old, added]) {
    await expect(writeFile(run, path, 'x'.repeat(5_000))).rejects.toThrow(/large/);
  }
  expect(readFileSync(old, 'utf8')).toBe('the engineer’s');
  expect(existsSync(added)).toBe(false);
  await writeFile(run, old, 'short');
  expect(readFileSync(old, 'utf8')).toBe('short');
});
