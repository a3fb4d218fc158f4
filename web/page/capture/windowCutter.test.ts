/*
 * Checks which samples and which start time each window gets when blocks are uneven, cuts come
 * early or the clock jumps. The tests feed blocks through `record` and move its clock by hand, so
 * nothing waits for real time. Expected start times are offsets from the clock's first value.
 */
import { expect, test } from 'vitest';

import { type AudioWindow, createWindowCutter } from './windowCutter.ts';

const FRAMES_PER_MS = 16;

function record(windowMs: number) {
  const windows: AudioWindow[] = [];
  const pieces: AudioWindow[] = [];
  const clock = { ms: 1_000_000 };
  let next = 0;
  const cutter = createWindowCutter({
    windowMs,
    onWindow: (window) => windows.push(window),
    onPiece: (piece) => pieces.push(piece),
  });
  return {
    windows,
    pieces,
    clock,
    cutter,
    /** The samples count up, so that a lost or doubled one is noticed. */
    hear(ms: number) {
      // The clock moves first because `endMs` is the end of a block: after `hear(3)` it is
      // 1,000,003, so the first sample counts as heard at 1,000,000.
      clock.ms += ms;
      const samples = Int16Array.from({ length: ms * FRAMES_PER_MS * 2 }, () => next++);
      cutter.add({ samples, endMs: clock.ms });
    },
  };
}

test('blocks of any size and early cuts neither lose nor double a sample', () => {
  const { windows, pieces, cutter, hear } = record(10);
  for (const ms of [3, 25, 1, 4]) hear(ms);
  cutter.cut();
  // Nothing is left to cut here, and no empty window may come out.
  cutter.cut();
  for (const ms of [9, 8]) hear(ms);
  expect(Array.from(cutter.recent(0.002))).toHaveLength(2 * FRAMES_PER_MS * 2);
  cutter.cut();

  expect(windows.map((window) => window.samples.length / 2 / FRAMES_PER_MS)).toEqual([
    10, 10, 10, 3, 10, 7,
  ]);
  expect(windows.map((window) => window.startMs - 1_000_000)).toEqual([0, 10, 20, 30, 33, 43]);
  const all = windows.flatMap((window) => Array.from(window.samples));
  expect(all).toEqual(all.map((_, index) => index));
  for (const { startMs, samples } of windows) {
    const ofWindow = pieces.filter((piece) => piece.startMs === startMs);
    expect(ofWindow.flatMap((piece) => Array.from(piece.samples))).toEqual(Array.from(samples));
  }
});

test('after the machine has slept, windows start at the current time', () => {
  const { windows, clock, hear } = record(10);
  hear(10);
  clock.ms += 60_000;
  hear(14);
  // Only 4 of the window's 10 ms are filled. The lag of 60,000 ms exceeds the window's length, so
  // the next block first pushes out those 4 ms.
  clock.ms += 60_000;
  hear(10);
  expect(windows.map((window) => window.startMs - 1_000_000)).toEqual([0, 60_010, 60_020, 120_024]);
  expect(windows.map((window) => window.samples.length / 2 / FRAMES_PER_MS)).toEqual([
    10, 10, 4, 10,
  ]);
});

test('a short gap in the sound doesn’t cut a window', () => {
  const { windows, clock, hear } = record(10_000);
  for (const ms of [4000, 3000, 3000]) {
    hear(ms);
    clock.ms += 3000;
  }
  // The lag grows to 6000 ms, still less than the 10,000 ms of the window.
  expect(windows.map((window) => window.startMs - 1_000_000)).toEqual([0]);
});

test('a clock that is set back or runs slightly fast doesn’t change the order of windows', () => {
  const { windows, clock, hear } = record(10);
  // A lag of 900 ms stays below the limit of 1000, and a clock set back gives a negative one, so
  // each window starts where the last one ended.
  for (const jump of [0, 900, -3_600_000, 3_600_000]) {
    clock.ms += jump;
    hear(10);
  }
  expect(windows.map((window) => window.startMs - 1_000_000)).toEqual([0, 10, 20, 30]);
});
