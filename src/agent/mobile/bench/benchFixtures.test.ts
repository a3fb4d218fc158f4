/*
 * Checks that median copes with unsorted numbers, averages the middle pair and gives NaN for none.
 */
import { expect, test } from 'vitest';

import { median } from './benchFixtures.ts';

test.each([
  [[], Number.NaN],
  [[3, 1, 2], 2],
  [[4, 1, 3, 2], 2.5],
])('the median of %j is %d', (numbers, middle) => {
  expect(median(numbers)).toBe(middle);
});
