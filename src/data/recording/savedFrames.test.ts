/*
 * Checks that frames end up as image files with an index per meeting, using a real temporary
 * folder for each test. What matters is the moment of the call: the meeting is fixed then, while
 * the writing happens later and in order.
 */
import { mkdtemp, readdir, readFile, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { beforeEach, expect, onTestFinished, test } from 'vitest';

import { createFrameStore } from './savedFrames.ts';

let root: string;
beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'kelvo-frames-'));
  onTestFinished(() => rm(root, { recursive: true }));
});

const FRAME = Buffer.from('jpeg bytes').toString('base64');

test('stores each frame under the meeting of that moment, with an index', async () => {
  const store = createFrameStore({ root, enabled: true, now: () => 7 });
  await store.persist('gather', FRAME);
  // Characters outside letters, digits, "_" and "-" become "_", so this id gives "___m_1" and
  // can't lead out of the root.
  store.setMeeting('../m:1');
  // Not awaited, so the meeting changes while this write is pending. The frame must stay with the
  // earlier one.
  const first = store.persist('detect', FRAME, 1000);
  store.setMeeting('m2');
  store.setMeeting('');
  await Promise.all([first, store.persist('detect', FRAME, 2000), store.persist('detect', '', 3)]);

  expect((await readdir(root, { recursive: true })).toSorted()).toEqual([
    '___m_1',
    '___m_1/detect-1000.jpg',
    '___m_1/index.jsonl',
    'm2',
    'm2/detect-2000.jpg',
    'm2/index.jsonl',
    'unknown',
    'unknown/gather-7.jpg',
    'unknown/index.jsonl',
  ]);
  const image = join(root, '___m_1', 'detect-1000.jpg');
  expect(await readFile(image, 'utf8')).toBe('jpeg bytes');
  expect((await stat(image)).mode & 0o777).toBe(0o600);
  expect(await readFile(join(root, '___m_1', 'index.jsonl'), 'utf8')).toBe(
    '{"meetingId":"___m_1","source":"detect","tsMs":1000,"file":"detect-1000.jpg"}\n',
  );
});

test('frames are in the index in the order in which models saw them', async () => {
  const store = createFrameStore({ root, enabled: true });
  // Without a queue, the small second frame could finish before these five megabytes and come
  // first in the index.
  const large = Buffer.alloc(5_000_000).toString('base64');
  await Promise.all([store.persist('detect', large, 1), store.persist('gather', FRAME, 2)]);
  expect(await readFile(join(root, 'unknown', 'index.jsonl'), 'utf8')).toMatch(
    /detect.*\n.*gather/,
  );
});

test('a store that is switched off writes nothing', async () => {
  await createFrameStore({ root, enabled: false }).persist('detect', FRAME, 1);
  expect(await readdir(root)).toEqual([]);
});
