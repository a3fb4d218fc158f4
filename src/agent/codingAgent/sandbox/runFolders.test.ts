/*
 * Checks the removal of a session's folders against a throwaway home folder. Traps are laid in
 * folders that makeRunFolders has created, then one of the two removing functions runs. What still
 * exists is compared with what should, and the file `kept`, to which the traps link, must still
 * hold its text.
 */
import { existsSync } from 'node:fs';
import { mkdir, readFile, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, onTestFinished, test } from 'vitest';

import { newTestHome } from '../../../../standins/sandbox/testSandbox.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import { makeRunFolders, removeRunFolders, removeUnused } from './runFolders.ts';

let home: string;
beforeEach(async () => {
  home = newTestHome();
  await writeFile(join(home, 'kept'), 'mine');
});

/** What commands can leave behind to make its removal fail, or to lead it elsewhere. */
async function leaveTraps(folder: string): Promise<void> {
  // `$0` is the home folder, as bash takes the first argument after the script for it. Closing the
  // folder itself comes last, since nothing could be created in it afterwards.
  const script = `
    [ ! -e link ] || exit 0
    mkdir -p closed/inner 'line
feed' && touch closed/inner/file -- -rf .hidden && ln -s "$0" link && ln -s "$0/kept" closed/link
    chmod 0 closed/inner && chmod 500 closed && chmod 0 .`;
  const { stderr } = await runProgram('/bin/bash', ['-c', script, home], {
    cwd: folder,
    timeoutMs: 60_000,
  });
  // A trap that couldn't be laid would print an error, and the test would prove less than it seems
  // to.
  expect(stderr).toBe('');
}

const foldersFor = (worktree: string) =>
  makeRunFolders({ engineersHome: home, worktree, sandboxExec: '/no/such/program' });

const setDays = async (path: string, days: number) => {
  const usedAt = new Date(Date.now() - days * 24 * 60 * 60_000);
  await utimes(path, usedAt, usedAt);
};

test('a session’s folders are removed whatever commands have left in them, and nothing else is', async () => {
  const [own, other] = await Promise.all(
    ['x/one', 'x/two'].map((worktree) => foldersFor(join(home, worktree))),
  );
  await Promise.all([leaveTraps(own!.home), leaveTraps(own!.tmp)]);
  await removeRunFolders(home, join(home, 'x/one'));
  expect([own, other].map((folders) => existsSync(folders!.home))).toEqual([false, true]);
  expect(await readFile(join(home, 'kept'), 'utf8')).toBe('mine');
});

// `gone` is one day old, but its link leads nowhere, so the limit is ten minutes instead of 30
// days.
test('folders are removed after a month, or if their worktree is gone', async () => {
  onTestFinished(async () => {
    // Otherwise, what stays couldn't be deleted after the test.
    await runProgram('chmod', ['-R', 'u+rwX', home], { timeoutMs: 60_000 });
  });
  const foldersOf = async (name: string, days: number) => {
    const worktree = join(home, 'worktrees', name);
    if (name !== 'gone') await mkdir(worktree, { recursive: true });
    const folders = await foldersFor(worktree);
    await leaveTraps(folders.home);
    const own = join(folders.home, '..');
    // Comes after makeRunFolders, which sets the folder's time to now.
    await setDays(own, days);
    return own;
  };
  const kept = [await foldersOf('used', 29), await foldersOf('new', 0)];
  const removed = [await foldersOf('old', 31), await foldersOf('gone', 1)];
  await removeUnused(home);
  expect([kept, removed].map((all) => all.filter((path) => existsSync(path)))).toEqual([kept, []]);
  expect(await readFile(join(home, 'kept'), 'utf8')).toBe('mine');
});
