/*
 * Runs the handoff functions with the real writer on a folder of its own for each test, so that
 * links, modes and failing writes behave as on a disk. The helper binds both functions to that
 * folder and reads the result back without going through them. Besides plain edits, the tests pin
 * down the queue for each file, the replacement in one step and the refusals.
 */
import {
  chmodSync,
  closeSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
} from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { newTestFolder } from '../../shared/testFolder.ts';
import { updateHandoffImpl, writeHandoffImpl } from './handoffs.ts';
import { handoffWriter } from './handoffWriter.ts';

/**
 * The handoffs folder isn't created here: the first successful write has to do that, parents
 * included.
 */
function newHandoffs() {
  const parent = newTestFolder();
  const handoffsDir = join(parent, 'Kelvo', 'handoffs');
  const deps = { handoffsDir, handoffWriter };
  return {
    parent,
    write: (filename: string, content?: string) => writeHandoffImpl({ filename, content }, deps),
    update: (filename: string, old_string: string, new_string?: string, replace_all?: boolean) =>
      updateHandoffImpl({ filename, old_string, new_string, replace_all }, deps),
    contentOf: (name: string) => readFileSync(join(handoffsDir, name), 'utf8'),
  };
}

test('writes and edits notes, whatever text they contain', async () => {
  const { write, update, contentOf } = newHandoffs();
  // The name is trimmed and resolves to b.md inside the folder, while the reply repeats it as
  // requested. That is why the next call finds the file as b.md.
  expect(await write(' a/../b.md ', 'cost: 5 (net). cost: 5')).toEqual({
    ok: true,
    resultCount: 1,
    text: '{"written":true,"filename":"a/../b.md"}',
  });
  // The old text would be a pattern in a regular expression, and the new one consists of sequences
  // that String.replace expands. Both have to be taken literally.
  expect(await update('b.md', '(net).', "$& $1 $' $$")).toEqual({
    ok: true,
    resultCount: 1,
    text: '{"updated":true,"filename":"b.md","replacements":1}',
  });
  expect(contentOf('b.md')).toBe("cost: 5 $& $1 $' $$ cost: 5");
  expect(await update('b.md', 'cost: 5', 'free')).toMatchObject({
    errorCode: 'OLD_STRING_NOT_UNIQUE',
    text: 'old_string appears 2 times in "b.md" — add surrounding context to make it unique, or pass replace_all: true.',
  });
  await write('sub/c.md', 'aaaaa');
  // Matches don't overlap: "aaaaa" contains "aa" twice with one "a" left over. Without new_string,
  // the matches are deleted.
  expect(await update('sub/c.md', 'aa', undefined, true)).toMatchObject({ resultCount: 2 });
  expect(contentOf('sub/c.md')).toBe('a');
});

test('loses no edit if one turn makes several in the same file', async () => {
  const { write, update, contentOf } = newHandoffs();
  // The brackets keep each number unique: a bare 1 would also be found in 10 to 19.
  const numbers = Array.from({ length: 20 }, (_, n) => `<${n}>`);
  // Deliberately not awaited: the edits below must wait for this write by themselves, or they
  // would find no file.
  void write('notes.md', numbers.join(''));
  // All edits start at once. Without the queue, several would read the same content and the last
  // write would undo the others.
  const edits = await Promise.all(numbers.map((number) => update('notes.md', number, 'x')));
  expect(edits.every(({ ok }) => ok)).toBe(true);
  expect(contentOf('notes.md')).toBe('x'.repeat(20));
});

test('an edit never touches the old notes before the new ones are complete', async () => {
  const { parent, write, update, contentOf } = newHandoffs();
  await write('notes.md', 'Old notes.');
  const elsewhere = join(parent, 'elsewhere.md');
  renameSync(join(parent, 'Kelvo', 'handoffs', 'notes.md'), elsewhere);
  symlinkSync(elsewhere, join(parent, 'Kelvo', 'handoffs', 'notes.md'));
  chmodSync(elsewhere, 0o640);
  // An open descriptor stays with the file it was opened on. It still reads the old notes if a new
  // file takes their place, but would show the change if they were overwritten.
  const old = openSync(elsewhere, 'r');
  await update('notes.md', 'Old', 'New');
  expect(readFileSync(old, 'utf8')).toBe('Old notes.');
  closeSync(old);
  // One read goes through the link and one goes straight to the target, so a link replaced by a
  // regular file would fail here.
  expect([contentOf('notes.md'), readFileSync(elsewhere, 'utf8')]).toEqual(
    Array(2).fill('New notes.'),
  );
  expect(statSync(elsewhere).mode & 0o777).toBe(0o640);
});

test('refuses anything that isn’t an edit of a file in the folder, and touches nothing', async () => {
  const { parent, write, update } = newHandoffs();
  // The folder itself is refused like a path outside it. "../handoffs-2/a.md" shares the beginning
  // of the folder's name, so a comparison without the separator would accept it.
  const codes = await Promise.all([
    write(' '),
    ...['../escape.md', '/etc/kelvo.md', '.', '../handoffs-2/a.md'].map((name) => write(name, 'x')),
    update('gone.md', ''),
    update('gone.md', 'a', 'a'),
    update('gone.md', 'a', 'b'),
  ]);
  expect(codes.map(({ ok, errorCode }) => [ok, errorCode])).toEqual(
    [
      'INVALID_FILENAME',
      ...Array<string>(4).fill('PATH_OUTSIDE_HANDOFFS'),
      'INVALID_EDIT',
      'NO_OP_EDIT',
      'NOT_FOUND',
    ].map((code) => [false, code]),
  );
  // Not even the handoffs folder exists, as an edit of a missing file reads before it creates
  // anything.
  expect(readdirSync(parent)).toEqual([]);
  await write('a.md', 'text');
  expect(await update('a.md', 'else', 'b')).toMatchObject({ errorCode: 'OLD_STRING_NOT_FOUND' });
  // A file can't serve as a parent folder, so this fails on the disk and comes back as a result
  // instead of a rejection.
  expect(await write('a.md/b.md', 'x')).toMatchObject({ ok: false, errorCode: 'WRITE_FAILED' });
  expect(await writeHandoffImpl({ filename: 'a.md' }, {})).toMatchObject({
    errorCode: 'HANDOFF_WRITER_UNAVAILABLE',
  });
});
