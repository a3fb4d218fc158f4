/*
 * Checks farEndTurns on synthetic two-channel audio whose samples keep a constant level within
 * each stretch, so the loudness of a frame equals the number in the table. Times are converted
 * back to frames to make the limits easy to read.
 */
import { expect, test } from 'vitest';

import { farEndTurns } from './farEndTurns.ts';

const RATE = 1000;

/**
 * Returns the turns, measured in frames of 30 ms, for stretches of so many frames with these levels.
 */
function turnsIn(...stretches: readonly (readonly [frames: number, far: number, near?: number])[]) {
  const samples = Int16Array.from(
    stretches.flatMap(([frames, far, near = 0]) =>
      Array.from({ length: frames * 30 }, () => [far, near]).flat(),
    ),
  );
  return farEndTurns({ samples, sampleRate: RATE, channels: 2 }).map(({ start, end }) =>
    [start, end].map((time) => Number((time / 0.03).toFixed(2))),
  );
}

// Cases sit on either side of a limit: 26 frames last 0.78 s and fall short of 0.8 s, while 27
// last 0.81 s. The trailing silence keeps the noise estimate low. Constant noise of 200 raises the
// threshold to 600, which a level of 600 doesn't exceed.
test.each([
  [
    'a turn that is too short',
    [
      [26, 500],
      [60, 0],
    ],
    [],
  ],
  [
    'the shortest possible turn',
    [
      [27, 500],
      [60, 0],
    ],
    [[0, 27]],
  ],
  [
    'a pause within a turn',
    [
      [20, 500],
      [12, 0],
      [20, 500],
      [60, 0],
    ],
    [[0, 52]],
  ],
  [
    'a pause that ends the turn',
    [
      [30, 500],
      [13, 0],
      [30, 500],
      [60, 0],
    ],
    [
      [0, 30],
      [43, 73],
    ],
  ],
  [
    'a sound that is too quiet',
    [
      [30, 120],
      [60, 0],
    ],
    [],
  ],
  [
    'the engineer at the same volume',
    [
      [30, 500, 500],
      [60, 0],
    ],
    [],
  ],
  [
    'constant noise',
    [
      [60, 200],
      [30, 600],
      [60, 200],
    ],
    [],
  ],
  [
    'a long speech',
    [
      [677, 500],
      [300, 0],
    ],
    [
      [0, 666.67],
      [666.67, 677],
    ],
  ],
] as const)('%s', (_name, stretches, turns) => {
  expect(turnsIn(...stretches)).toEqual(turns);
});
