/*
 * Checks which windows the cache keeps and which it refuses.
 */
import { expect, test } from 'vitest';

import { createDetectFrameCache } from './detectFrameCache.ts';

test('keeps the last six windows, and a window that is recorded again counts as the newest', () => {
  const cache = createDetectFrameCache();
  // Recording 1 again moves it behind 6, so 7 pushes out 2, by then the oldest.
  for (const start of [1, 2, 3, 4, 5, 6, 1, 7]) cache.record(start, `frame ${start}`);
  cache.record(8, '');
  cache.record(Number.NaN, 'frame');
  expect(cache.get(1)).toEqual({ base64: 'frame 1', mediaType: 'image/jpeg' });
  expect([2, 8, 1.5, undefined].map(cache.get)).toEqual([
    undefined,
    undefined,
    undefined,
    undefined,
  ]);
});
