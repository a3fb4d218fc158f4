/*
 * Checks `createSnapshots` against real git repositories in temporary folders. Before each test, a
 * fresh repository gets one commit and snapshots of its own, which are disposed of afterwards. The
 * tests change files directly and read the reports through `changes`. Each report moves the
 * snapshot on, so a second call returns only what is new since the first.
 */
import { existsSync } from 'node:fs';
import { chmod, rm, symlink, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { afterEach, beforeEach, expect, test } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import { newTestRepository, type TestRepository } from '../../../shared/testRepository.ts';
import type { FileDiff } from './readDiff.ts';
import { createSnapshots, type Snapshots } from './snapshots.ts';

let repository: TestRepository;
let snapshots: Snapshots;
beforeEach(async () => {
  repository = await newTestRepository();
  await repository.commit('first', {
    'a.txt': 'a\nb\nc\nd\n',
    'b.txt': 'b\n',
    '.gitignore': 'dist\n',
  });
  // With a limit of 4, small files already exceed it: the diff of a.txt has seven lines with its
  // header, of which four are kept and three are counted in `moreLines`.
  snapshots = await createSnapshots({
    root: repository.folder,
    gitCommonDir: join(repository.folder, '.git'),
    maxLines: 4,
    signal: new AbortController().signal,
  });
});
afterEach(() => snapshots.dispose());

async function changes(): Promise<FileDiff[]> {
  const diffs: FileDiff[] = [];
  await snapshots.reportChanges((diff) => diffs.push(diff));
  return diffs;
}

test('every kind of change is reported once, under the file’s own name', async () => {
  const { folder, write, git } = repository;
  await snapshots.begin();
  await write({
    'a.txt': 'a\nb\nc\nD\ne\nf\n',
    'blåbær/"tab\there".txt': 'diff --git a/x b/x\n@@ x\n',
    'dist/out.js': 'ignored',
    'picture.bin': new Uint8Array([0, 1, 2]),
    'long.js': 'x'.repeat(1_000_000),
  });
  await rm(join(folder, 'b.txt'));
  // Git shows a file replaced by a link as a deletion and an addition, which must end up as a
  // single entry for b.txt.
  await symlink('a.txt', join(folder, 'b.txt'));

  const added = { added: '1', deleted: '0', moreLines: 0 };
  expect(await changes()).toEqual([
    {
      file: 'a.txt',
      added: '3',
      deleted: '1',
      lines: ['@@ -2,3 +2,5 @@ a', ' b', ' c', '-d'],
      moreLines: 3,
    },
    {
      file: 'b.txt',
      added: '1',
      deleted: '1',
      lines: ['@@ -1 +0,0 @@', '-b', '@@ -0,0 +1 @@', '+a.txt'],
      moreLines: 1,
    },
    {
      ...added,
      file: 'blåbær/"tab\there".txt',
      added: '2',
      lines: ['@@ -0,0 +1,2 @@', '+diff --git a/x b/x', '+@@ x'],
    },
    {
      ...added,
      file: 'long.js',
      lines: ['@@ -0,0 +1 @@', `+${'x'.repeat(999)}…`, '\\ No newline at end of file'],
    },
    { file: 'picture.bin', added: '-', deleted: '-', lines: [], moreLines: 0 },
  ]);
  expect(await changes()).toEqual([]);
  // None of this is in the index or the objects of the engineer's repository.
  expect(await git('diff', '--cached', '--name-only')).toBe('');
  // The first commit's three files, its tree and the commit itself.
  expect(await git('count-objects')).toMatch(/^5 objects/);
});

test('a change of the same length within the same second is noticed', async () => {
  const { folder, write, git } = repository;
  const then = new Date('2026-05-04T08:00:00Z');
  await utimes(join(folder, 'b.txt'), then, then);
  await git('update-index', '--refresh');
  await write({ 'b.txt': 'B\n' });
  // File and index now carry the same time, and "B" is as long as "b", so neither size nor
  // modification time gives the change away. Git rereads a file that isn't older than the index,
  // so the private copy has to keep this time.
  for (const path of ['b.txt', '.git/index']) await utimes(join(folder, path), then, then);
  expect((await changes()).map(({ file }) => file)).toEqual(['b.txt']);
});

test('changes that are already known aren’t reported again', async () => {
  const { write } = repository;
  await write({ 'left.txt': 'by an earlier run\n' });
  // As the first call, this absorbs left.txt as well, although it names a.txt.
  await snapshots.absorb('a.txt');
  await write({ 'edit.txt': '1\n', 'dist/ignored': '1\n', 'command.txt': '1\n' });
  await snapshots.absorb('edit.txt');
  // Git refuses to add this ignored path, and the call must resolve all the same.
  await snapshots.absorb('dist/ignored');
  expect((await changes()).map(({ file }) => file)).toEqual(['command.txt']);
});

test('a repository created by a command is left out, and no program that it names is run', async () => {
  const { git, write } = repository;
  const mark = join(newTestFolder(), 'ran');
  const evil = join(newTestFolder(), 'evil.sh');
  // The script passes its input through, as a filter has to, and leaves a file behind as proof
  // that it ran.
  await writeFile(evil, `#!/bin/sh\ntouch '${mark}'\ncat\n`);
  await chmod(evil, 0o700);
  for (const name of ['new', 'known']) {
    await write({ [`${name}/.gitattributes`]: '* filter=evil\n', [`${name}/x`]: '1' });
    await git('init', '-q', name);
    await git('-C', name, 'add', '-A');
    await git('-C', name, 'commit', '-qm', 'x');
    // Set last, so that the add and commit inside the nested repository don't run the script.
    await git('-C', name, 'config', 'filter.evil.clean', evil);
  }
  // A repository that the command has committed. Git looks into it at every `add` and `diff`.
  await git('add', 'known');
  await git('commit', '-qm', 'known');
  await write({ 'known/x': '2', 'new/x': '2', 'a.txt': 'changed\n' });

  expect((await changes()).map(({ file }) => file)).toEqual(['a.txt']);
  expect(existsSync(mark)).toBe(false);
  // The counter-check: plain git does run the script in this same repository, so its absence above
  // isn't due to a setup that could never trigger it.
  await git('add', '-A').catch(() => undefined);
  expect(existsSync(mark), 'what plain git does').toBe(true);
});
