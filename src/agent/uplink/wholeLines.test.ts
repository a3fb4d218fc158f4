import { appendFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { beforeEach, expect, test } from 'vitest';

import { newTestFolder } from '../../shared/testFolder.ts';
import { MAX_READ_BYTES, readCompleteLines } from './wholeLines.ts';

let path: string;
beforeEach(() => {
  path = join(newTestFolder(), 'lines');
});

async function read(cursor: number | undefined) {
  const { lines, nextCursor } = await readCompleteLines(path, cursor);
  return { lines: [...lines].map(({ text, offset }) => [offset, text]), nextCursor };
}

test('offsets are bytes, empty lines count, and half a line waits', async () => {
  writeFileSync(path, 'één\n\ntwo\nthr');
  expect(await read(undefined)).toEqual({
    lines: [
      [0, 'één'],
      [7, 'two'],
    ],
    nextCursor: 11,
  });
  expect(await read(11)).toEqual({ lines: [], nextCursor: 11 });
  appendFileSync(path, 'ee\n');
  expect(await read(11)).toEqual({ lines: [[11, 'three']], nextCursor: 17 });
  writeFileSync(path, 'new\n');
  expect(await read(17)).toEqual({ lines: [[0, 'new']], nextCursor: 4 });
});

test('of a long file that was never read, only the end is read', async () => {
  const line = `${'x'.repeat(99)}\n`;
  writeFileSync(path, line.repeat(100_001));
  const { lines, nextCursor } = await read(undefined);
  // The remainder of the first line isn't valid JSON, so parsers skip it.
  expect(lines).toHaveLength(Math.ceil(MAX_READ_BYTES / 100));
  expect(nextCursor).toBe(10_000_100);
});

test('a line without an end doesn’t block its file', async () => {
  const long = 2 * MAX_READ_BYTES + 5;
  writeFileSync(path, `${'x'.repeat(long)}\nnext\n`);
  let cursor = 0;
  const found: unknown[] = [];
  for (let pass = 0; pass < 3; pass += 1) {
    const { lines, nextCursor } = await read(cursor);
    found.push(...lines);
    cursor = nextCursor;
  }
  expect(found).toEqual([
    [2 * MAX_READ_BYTES, 'xxxxx'],
    [long + 1, 'next'],
  ]);
});
