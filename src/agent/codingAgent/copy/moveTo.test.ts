/*
 * Runs `moveTo` against real repositories and checks that a move which fails leaves the engineer's
 * files alone. Each test edits the worktree, reads that as `to`, resets, and reads `from` last,
 * because a move has to start from the state that was read last. Git then fails either midway or
 * before it writes, and only the first case may be cleaned up.
 */
import { readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import { newTestRepository } from '../../../shared/testRepository.ts';
import { engineersCheckout } from './checkout.ts';
import { moveTo } from './moveTo.ts';
import { readState } from './state.ts';

test('the engineer’s files are as before if the disk has no room for the new ones', async () => {
  const { folder, git, commit, write } = await newTestRepository();
  await commit('first', { a: '1\n', b: '1\n' });
  const worktree = await engineersCheckout(folder, join(newTestFolder(), 'index'));
  await write({ a: '2\n', large: 'x'.repeat(100_000), new: 'new\n' });
  const to = await readState(worktree);
  await git('reset', '-q', '--hard');
  await git('clean', '-qfd');
  await write({ b: 'engineer\n' });
  const from = await readState(worktree);
  // An ignored XFSZ makes a write beyond the limit fail with an error instead of killing git. The
  // limit is a few kilobytes, so `a` still fits, but the 100,000 bytes of `large` don't.
  const full: typeof worktree = {
    ...worktree,
    run: (script, options) => worktree.run(`trap '' XFSZ; ulimit -f 8\n${script}`, options),
  };
  await expect(moveTo(full, from, to)).rejects.toThrow('unable to write file large');
  // This one line shows that `a` is back at its first content, that `large` and `new` are gone,
  // and that the change to `b` is still there and not staged.
  expect(await git('status', '--porcelain')).toBe(' M b\n');
  expect(await readFile(join(folder, 'b'), 'utf8')).toBe('engineer\n');
});

test('nothing is deleted or undone if git refuses to begin, whatever it says first', async () => {
  const { folder, git, commit, write } = await newTestRepository();
  const outside = newTestFolder();
  await writeFile(join(outside, 'key'), 'engineer\n');
  // Git warns that it can't read this one.
  await symlink('nowhere', join(folder, '.gitignore'));
  // While `a` is this link, the new file `a/key` names the `key` outside, so a cleanup that
  // followed the link would delete it.
  await symlink(outside, join(folder, 'a'));
  await commit('first', { b: '1\n' });
  const worktree = await engineersCheckout(folder, join(newTestFolder(), 'index'));
  await rm(join(folder, 'a'));
  await write({ 'a/key': 'run\n', b: '2\n' });
  const to = await readState(worktree);
  await rm(join(folder, 'a'), { recursive: true });
  await git('reset', '-q', '--hard');
  const from = await readState(worktree);
  // Now `b` isn't as in `from`, so git refuses to begin. Restoring files at that point would put
  // `b` back to 1.
  await write({ b: 'engineer\n' });
  await expect(moveTo(worktree, from, to)).rejects.toThrow('unable to access');
  const files = [join(outside, 'key'), join(folder, 'b')];
  expect(await Promise.all(files.map((path) => readFile(path, 'utf8')))).toEqual([
    'engineer\n',
    'engineer\n',
  ]);
});
