import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, utimes, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';

import { beforeEach, expect, onTestFinished, test } from 'vitest';

import {
  HAS_SANDBOX,
  newTestHome,
  SANDBOX_STANDIN,
} from '../../../../standins/sandbox/testSandbox.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import { makeRunFolders, openMark, removeRunFolders, removeUnused } from './runFolders.ts';

/** Where no sandbox can start, folders are removed without one. */
const sandboxExec = HAS_SANDBOX ? SANDBOX_STANDIN : '/no/such/program';

let home: string;
beforeEach(async () => {
  home = newTestHome();
  await writeFile(join(home, 'kept'), 'mine');
});

/** What commands can leave behind to make its removal fail, or to lead it elsewhere. */
async function leaveTraps(folder: string): Promise<void> {
  const script = `
    [ ! -e link ] || exit 0
    mkdir -p closed/inner 'line
feed' && touch closed/inner/file -- -rf .hidden && ln -s "$0" link && ln -s "$0/kept" closed/link
    chmod 0 closed/inner && chmod 500 closed && chmod 0 .`;
  const { stderr } = await runProgram('/bin/bash', ['-c', script, home], {
    cwd: folder,
    timeoutMs: 60_000,
  });
  expect(stderr).toBe('');
}

const foldersFor = (worktree: string) =>
  makeRunFolders({ engineersHome: home, worktree, sandboxExec });

const setDays = async (path: string, days: number) => {
  const usedAt = new Date(Date.now() - days * 24 * 60 * 60_000);
  await utimes(path, usedAt, usedAt);
};

test('a copy is removed whatever commands have left in it, and nothing else is', async () => {
  const [own, other] = await Promise.all(
    ['x/one', 'x/two'].map((worktree) => foldersFor(join(home, worktree))),
  );
  const { copy } = own!;
  await Promise.all([leaveTraps(copy), leaveTraps(own!.home)]);
  await writeFile(openMark(copy), '');
  await removeRunFolders(home, join(home, 'x/one'), sandboxExec);
  expect(await readdir(join(copy, '..'))).toEqual(['.worktrees', 'two']);
  expect([own, other].map((folders) => existsSync(folders!.home))).toEqual([false, true]);
  expect(await readFile(join(home, 'kept'), 'utf8')).toBe('mine');
});

test('folders are removed after a month, but not while they hold work', async () => {
  onTestFinished(async () => {
    // Otherwise, what stays couldn't be deleted after the test.
    await runProgram('chmod', ['-R', 'u+rwX', home], { timeoutMs: 60_000 });
  });
  const foldersOf = async (repository: string, name: string, days: number) => {
    const worktree = join(home, 'worktrees', repository, name);
    if (repository !== 'gone') await mkdir(worktree, { recursive: true });
    const folders = await foldersFor(worktree);
    await Promise.all([leaveTraps(folders.copy), leaveTraps(folders.home)]);
    const own = join(folders.home, '..');
    await Promise.all([own, folders.copy].map((path) => setDays(path, days)));
    return { ...folders, own };
  };
  const used = await foldersOf('shop', 'used', 29);
  await foldersOf('shop', 'unused', 31);
  const atWork = await foldersOf('shop', 'at-work', 31);
  await writeFile(openMark(atWork.copy), '');
  const old = await foldersOf('old', 'old', 31);
  const gone = await foldersOf('gone', 'gone', 1);
  const withoutCaches = await foldersOf('emptied', 'emptied', 1);
  await rename(withoutCaches.own, join(home, 'emptied'));
  await removeUnused(home, sandboxExec);
  expect((await readdir(join(used.copy, '..'))).toSorted()).toEqual([
    '.worktrees',
    'at-work',
    'at-work.open',
    'used',
  ]);
  expect([used.own, withoutCaches.copy].filter((path) => !existsSync(path))).toEqual([]);
  const removed = [old.own, gone.own, dirname(old.copy), dirname(gone.copy)];
  expect(removed.filter((path) => existsSync(path))).toEqual([]);
  expect(await readFile(join(home, 'kept'), 'utf8')).toBe('mine');
});
