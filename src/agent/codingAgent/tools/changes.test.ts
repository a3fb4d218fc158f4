import { rm, symlink, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, test } from 'vitest';

import { runProgram } from '../../../shared/runProgram.ts';
import { newTestRepository, type TestRepository } from '../../../shared/testRepository.ts';
import { openTestSandbox } from '../sandbox/testRunSandbox.ts';
import { type Changes, createChanges, type FileDiff } from './changes.ts';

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

const changed = async (): Promise<readonly FileDiff[]> => (await changes.report()).files;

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

test('no pipe ends the record', async () => {
  const { folder, write } = repository;
  await write({ 'sub/a.txt': '1\n' });
  await runProgram('mkfifo', ['sub/.gitignore', '.gitattributes'], {
    cwd: folder,
    timeoutMs: 5_000,
  });
  expect((await changed()).map(({ file }) => file)).toEqual(['sub/a.txt']);
});

// A Mac has no such names.
test.skipIf(process.platform === 'darwin')(
  'a name in another encoding confuses nothing',
  async () => {
    const { folder, write } = repository;
    await writeFile(Buffer.concat([Buffer.from(`${folder}/b`), Buffer.from([0xe6])]), 'theirs\n');
    await write({ 'c.txt': 'c\n' });
    const lines = (await changed()).map((diff) => [diff.file, diff.lines[1]]);
    expect(lines).toEqual([
      ['b\ufffd', '+theirs'],
      ['c.txt', '+c'],
    ]);
  },
);
