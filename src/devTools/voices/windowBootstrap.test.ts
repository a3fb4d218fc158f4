/*
 * Checks the seeded generator and the resampled statistics with three windows, few enough to work
 * out the expected intervals by hand.
 */
import { expect, test } from 'vitest';

import {
  BOOT_SEED,
  createPolicyStatistics,
  mulberry32,
  resampleWindows,
  utilityOf,
} from './windowBootstrap.ts';

test('the generator is still the one that the figures were first drawn with', () => {
  const draw = mulberry32(1);
  expect([draw(), draw()].map((value) => value * 2 ** 32)).toEqual([2_693_262_067, 11_749_833]);
  expect(mulberry32(BOOT_SEED)()).toBe(mulberry32(BOOT_SEED)());
});

test('a repeated window counts as often as it was drawn', () => {
  const line = (k: number, rename: 'correct' | 'wrong') => ({
    k,
    outcome: { BASELINE: 'wrong', HEDGE: 'hedged', RENAME: rename, RENAME_SG: 'hedged' } as const,
  });
  const windows = [3, 8, 9];
  const lines = [line(3, 'correct'), line(3, 'correct'), line(8, 'wrong')];
  const { totals, intervalOf, crossoverOf } = createPolicyStatistics(
    windows,
    resampleWindows(windows.length),
    lines,
  );
  expect(totals.RENAME).toEqual({ correct: 2, wrong: 1, hedged: 0 });
  // Both ends come from drawing the same window three times.
  expect(intervalOf(({ RENAME }) => utilityOf(RENAME, 1))).toEqual({ low: -3, high: 6 });
  const { value, low, high, neverLoses } = crossoverOf('RENAME');
  // About 30% of the resamples have no crossover, so the sorted finite ones end before the upper
  // limit's position and `high` becomes Infinity.
  expect([value, low, high]).toEqual([2, 0, Infinity]);
  // A resample has no crossover if its three draws all miss window 8, the one with a wrong name:
  // (2/3)³ = 8/27.
  expect(neverLoses).toBeCloseTo(8 / 27, 1);
  expect(crossoverOf('RENAME_SG')).toMatchObject({ value: Infinity, low: undefined });
});
