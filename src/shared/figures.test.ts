import { expect, test } from 'vitest';

import { medianOf, percentile } from './figures.ts';

test.each([
  [[], Number.NaN],
  [[3, 1, 2], 2],
  [[4, 1, 3, 2], 2.5],
])('the median of %j is %d', (numbers, middle) => {
  expect(medianOf(numbers)).toBe(middle);
});

test('percentiles are actual measurements', () => {
  const twenty = Array.from({ length: 20 }, (_, index) => 20 - index);
  const found = [percentile(twenty, 0.5), percentile(twenty, 0.95), percentile([], 0.5)];
  expect(found).toEqual([10, 19, Number.NaN]);
});
