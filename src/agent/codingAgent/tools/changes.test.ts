import { rm, symlink, utimes } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, test } from 'vitest';

import { newTestRepository, type TestRepository } from '../../../shared/testRepository.ts';
import { openTestSandbox } from '../sandbox/testRunSandbox.ts';
import { type Changes, createChanges } from './changes.ts';
import { createDiffReader, type FileDiff } from './readDiff.ts';

let repository: TestRepository;
let changes: Changes;
beforeEach(async () => {
  repository = await newTestRepository();
  await repository.commit('first', {
    'a.txt': 'a\nb\nc\nd\n',
    'b.txt': 'b\n',
    '.gitignore': 'dist\n',
  });
  changes = await createChanges(await openTestSandbox({ worktree: repository.folder }), 4);
});

async function changed(): Promise<FileDiff[]> {
  const diffs: FileDiff[] = [];
  await changes.report((diff) => diffs.push(diff));
  return diffs;
}

test('every kind of change is reported once, under the file’s own name', async () => {
  const { folder, write, git } = repository;
  await write({
    'a.txt': 'a\nb\nc\nD\ne\nf\n',
    'blåbær/"tab\there".txt': 'diff --git a/x b/x\n@@ x\n',
    'dist/out.js': 'ignored',
    'picture.bin': new Uint8Array([0, 1, 2]),
    'long.js': 'x'.repeat(1_000_000),
  });
  await rm(join(folder, 'b.txt'));
  await symlink('a.txt', join(folder, 'b.txt'));

  const added = { added: 1, deleted: 0, moreLines: 0 };
  expect(await changed()).toEqual([
    {
      file: 'a.txt',
      added: 3,
      deleted: 1,
      lines: ['@@ -2,3 +2,5 @@ a', ' b', ' c', '-d'],
      moreLines: 3,
    },
    {
      file: 'b.txt',
      added: 1,
      deleted: 1,
      lines: ['@@ -1 +0,0 @@', '-b', '@@ -0,0 +1 @@', '+a.txt'],
      moreLines: 1,
    },
    {
      ...added,
      file: 'blåbær/"tab\there".txt',
      added: 2,
      lines: ['@@ -0,0 +1,2 @@', '+diff --git a/x b/x', '+@@ x'],
    },
    {
      ...added,
      file: 'long.js',
      lines: ['@@ -0,0 +1 @@', `+${'x'.repeat(999)}…`, '\\ No newline at end of file'],
    },
    { file: 'picture.bin', added: 0, deleted: 0, lines: [], moreLines: 0 },
  ]);
  expect(await changed()).toEqual([]);
  // Nothing is staged by this.
  expect(await git('diff', '--cached', '--name-only')).toBe('');
});

test('a change of the same length within the same second is noticed', async () => {
  const { folder, write, git } = repository;
  const then = new Date('2026-05-04T08:00:00Z');
  await utimes(join(folder, 'b.txt'), then, then);
  await git('update-index', '--refresh');
  await write({ 'b.txt': 'B\n' });
  for (const path of ['b.txt', '.git/index']) await utimes(join(folder, path), then, then);
  expect((await changed()).map(({ file }) => file)).toEqual(['b.txt']);
});

test('changes that are already known aren’t reported again', async () => {
  const { write } = repository;
  await write({ 'left.txt': 'by an earlier run\n' });
  await changes.absorb();
  await write({ 'dist/ignored': '1\n', 'command.txt': '1\n' });
  expect((await changed()).map(({ file }) => file)).toEqual(['command.txt']);
});

test('neither an attribute, a replacement nor a repository inside hides a change', async () => {
  const { git, write } = repository;
  for (const name of ['empty', 'blåbær "1"', 'full']) await git('init', '-q', name);
  await write({ 'full/x': '1\n', 'a.txt': 'changed\n', '.gitattributes': '* -diff\n' });
  await write({ '.git/info/attributes': '* -diff\n' });
  const [before, after] = await Promise.all(
    ['a.txt', 'full/x'].map((path) => git('hash-object', '-w', path)),
  );
  await git('replace', '-f', (before ?? '').trim(), (after ?? '').trim());
  const diffs = await changed();
  expect(diffs.map(({ file }) => file)).toEqual(['.gitattributes', 'a.txt']);
  expect(diffs[1]?.lines[1]).toBe('-a');
});

test('what there is no room for is left out', () => {
  const diffs: FileDiff[] = [];
  const reader = createDiffReader(4, { bytes: 1 }, (diff) => diffs.push(diff));
  const names = ['a', 'b'].map((name) => `:000000 100644 0 1 A\0${name}\0`);
  const patches = ['a', 'b'].map((name) => `diff --git a/${name} b/${name}\n@@ -0,0 +1 @@\n+1\n`);
  reader.take(Buffer.from([...names, '\0', ...patches].join('')));
  reader.finish();
  expect(diffs).toEqual([{ file: 'a', added: 1, deleted: 0, lines: [], moreLines: 2 }]);
});
