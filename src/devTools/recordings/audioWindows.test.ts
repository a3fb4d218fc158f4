/*
 * Checks how recordings are cut into windows and which frame is on the screen at a given time.
 */
import { expect, test } from 'vitest';

import { nearestFrameSeq, sliceStereoWindows } from './audioWindows.ts';
import { decodeWav } from './corpusWav.ts';

test('windows follow each other without a gap, and each is a complete file', () => {
  // 45 seconds of stereo at 100 Hz. Every sample equals its index, so a gap or overlap would show.
  const samples = Int16Array.from({ length: 2 * 45 * 100 }, (_, index) => index);
  const audio = { samples, sampleRate: 100, channels: 2 };
  const windows = sliceStereoWindows(audio, 20_000);
  expect(windows.map(({ startMs, durationMs }) => [startMs, durationMs])).toEqual([
    [0, 20_000],
    [20_000, 20_000],
    [40_000, 5000],
  ]);
  expect(windows.flatMap(({ wavBuffer }) => [...decodeWav(wavBuffer).samples])).toEqual([
    ...samples,
  ]);
  // 20 s × 100 Hz × 2 channels = 4000.
  expect(windows[1]?.wav.samples[0]).toBe(4000);
  // A window of 0.01 ms rounds to no samples and is raised to one per channel, so 6 samples give 3
  // windows.
  expect(sliceStereoWindows({ ...audio, samples: samples.subarray(0, 6) }, 0.01)).toHaveLength(3);
  expect(sliceStereoWindows({ ...audio, samples: new Int16Array() }, 20_000)).toEqual([]);
});

test.each([
  [999, undefined],
  [1000, 4],
  [2500, 2],
  [9000, 7],
])('at %i ms frame %s is on the screen', (atMs, seq) => {
  // Deliberately unsorted. Frames 2 and 3 share a time, and the first listed wins.
  const frames = [
    [7, 3000],
    [4, 1000],
    [2, 2000],
    [3, 2000],
  ].map(([number = 0, tsMs = 0]) => ({ seq: number, tsMs, sha256: '' }));
  expect(nearestFrameSeq(frames, atMs)).toBe(seq);
});
