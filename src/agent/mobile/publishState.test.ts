/*
 * Tests what the publish state store remembers, using real files and a settings file that always
 * fails. A restart is imitated by creating a second store for the same folder after the first one
 * has flushed.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { newTestFolder } from '../../shared/testFolder.ts';
import { createDefaultPublishStateStore, createPublishStateStore } from './publishState.ts';

test('the last user and the published days survive a restart', async () => {
  const folder = newTestFolder();
  const state = await createDefaultPublishStateStore(folder);
  expect(state.getLastUserId()).toBeUndefined();
  state.noteUser('mira');
  // An empty id is ignored, so it neither replaces `mira` nor reaches the file.
  state.noteUser('');
  // Not awaited yet, so that the next user is noted while this write may still be running. Both
  // changes must end up in the file.
  const marked = state.markPublished('mira', '2026-07-01');
  state.noteUser('tomas');
  expect(state.getLastUserId()).toBe('tomas');
  await marked;
  await state.flush();

  const restarted = await createDefaultPublishStateStore(folder);
  expect(restarted.getLastUserId()).toBe('tomas');
  expect(restarted.getLastPublishedBriefDate('mira')).toBe('2026-07-01');
  expect(restarted.getLastPublishedBriefDate('tomas')).toBeUndefined();
  // `toString` is inherited by every plain object, so a lookup without an own-property check would
  // return a function here.
  expect(restarted.getLastPublishedBriefDate('toString')).toBeUndefined();
  expect(await readFile(join(folder, 'kelvo-mobile-publish.json'), 'utf8')).toBe(
    '{"lastUserId":"tomas","publishedBriefDates":{"mira":"2026-07-01"}}',
  );
});

// A wrong value is dropped by itself: `u2` is lost, but `u1` keeps its day. An array or JSON that
// was cut off gives an empty state instead of an error.
test.each([
  ['{"lastUserId": "", "publishedBriefDates": {"u1": "2026-07-01", "u2": 5}}', '2026-07-01'],
  ['["u1"]', undefined],
  ['{"lastUserId": "u1", "publis', undefined],
])('a file with %s has no last user', async (content, published) => {
  const folder = newTestFolder();
  await writeFile(join(folder, 'kelvo-mobile-publish.json'), content);
  const state = await createDefaultPublishStateStore(folder);
  expect(state.getLastUserId()).toBeUndefined();
  expect(state.getLastPublishedBriefDate('u1')).toBe(published);
  expect(state.getLastPublishedBriefDate('u2')).toBeUndefined();
});

test('what can’t be written applies until the program ends', async () => {
  const state = await createPublishStateStore({
    load: () => Promise.reject(new Error('unreadable')),
    save: () => Promise.reject(new Error('disk full')),
  });
  // Resolves although saving rejects, because the store catches the failure after changing its
  // memory.
  await state.markPublished('mira', '2026-07-01');
  expect(state.getLastPublishedBriefDate('mira')).toBe('2026-07-01');
});
