/*
 * Runs the real writing script in a local shell and makes it fail in two ways, to show that an
 * existing file keeps its content and a new one doesn't stay behind.
 */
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
  type Run = Parameters<typeof writeFile>[0];
  /** No file can be copied that is longer than a kilobyte. */
  const run: Run = async (script, { args = [], input } = {}) => {
    // With the signal ignored, `cp` reports an error instead of being killed, so the script can
    // still put the old content back. The subshell keeps the limit away from the script's other
    // commands.
    const limited = `trap '' XFSZ; cp() { (ulimit -f 1; command cp "$@"); }; ${script}`;
    const { status, stderr } = spawnSync('sh', ['-c', limited, 'sh', ...args], {
      input,
      encoding: 'utf8',
    });
    if (status !== 0) throw new Error(stderr);
    return '';
  };
  // The arguments still announce 25 bytes but only 7 arrive, so the script stops before it touches
  // the target.
  const runUntilKilled: Run = (script, options) => run(script, { ...options, input: 'the beg' });
  for (const path of [old, added]) {
    await expect(writeFile(run, path, 'x'.repeat(5_000))).rejects.toThrow(/large/);
    await expect(writeFile(runUntilKilled, path, 'the beginning and the end')).rejects.toThrow();
  }
  expect(readFileSync(old, 'utf8')).toBe('the engineer’s');
  expect(existsSync(added)).toBe(false);
  // The limit still applies here, so the failures above came from the size and not from the setup.
  await writeFile(run, old, 'short');
  expect(readFileSync(old, 'utf8')).toBe('short');
});
