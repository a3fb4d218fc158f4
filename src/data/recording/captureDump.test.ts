/*
 * Checks how the capture dump behaves when rows are appended without waiting for each other: their
 * order, their line breaks, the file's name and mode, and what a failure does to the next row. The
 * first two tests write to a temporary folder that is removed afterwards; the last one passes in
 * its own writer.
 */
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { expect, onTestFinished, test } from 'vitest';

import { createCaptureDump } from './captureDump.ts';

const window = { windowStartMs: 1, audioWavBase64: 'UklG' };

test('rows of overlapping windows are whole lines in an owner-only file', async () => {
  const root = await mkdtemp(join(tmpdir(), 'kelvo-dump-'));
  onTestFinished(() => rm(root, { recursive: true }));
  const dir = join(root, 'live-captures');
  const dump = createCaptureDump(dir);
  const starts = [1, 2, 3, 4];
  await Promise.all(
    starts.map((windowStartMs) => {
      // The earliest row is the longest, a million characters against 250,000 for the fourth.
      // Writes that weren't queued could overtake or mix with it.
      const audioWavBase64 = 'A'.repeat(1_000_000 / windowStartMs);
      return dump.append('../m:1', { windowStartMs, audioWavBase64 });
    }),
  );
  // The dots, the slash and the colon of the id each become an underscore, so the id can't lead
  // out of the folder.
  expect(await readdir(dir)).toEqual(['___m_1.jsonl']);
  const file = join(dir, '___m_1.jsonl');
  const lines = (await readFile(file, 'utf8')).trimEnd().split('\n');
  const rows = lines.map((line) => JSON.parse(line) as typeof window);
  expect(rows.map(({ windowStartMs }) => windowStartMs)).toEqual(starts);
  // The mask leaves the permission bits and drops those for the file type.
  expect((await stat(file)).mode & 0o777).toBe(0o600);
});

test('after a row that was cut off, the next one starts on a new line', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'kelvo-dump-'));
  onTestFinished(() => rm(dir, { recursive: true }));
  const file = join(dir, 'm.jsonl');
  await writeFile(file, '{"windowStartMs":0}\n{"windowSta');
  const dump = createCaptureDump(dir);
  // Two rows at once show that the missing line break is added once, not before each row.
  await Promise.all([dump.append('m', { a: 1 }), dump.append('m', { a: 2 })]);
  expect(await readFile(file, 'utf8')).toBe('{"windowStartMs":0}\n{"windowSta\n{"a":1}\n{"a":2}\n');
});

test('a failed row is reported only to its own caller, and doesn’t hold up the others', async () => {
  const written: string[] = [];
  const dump = createCaptureDump('dir', async (file, line) => {
    // The comma after the 1 limits the failure to the first row.
    if (line.includes('"windowStartMs":1,')) throw new Error('disk full');
    written.push(file);
  });
  const first = dump.append('m', window);
  // Called before the first row has settled, so it has to get past a failure ahead of it.
  const second = dump.append('m', { ...window, windowStartMs: 2 });
  await expect(first).rejects.toThrow('disk full');
  await second;
  expect(written).toEqual([join('dir', 'm.jsonl')]);
});
