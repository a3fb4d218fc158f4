/** None of an empty list. */
export function medianOf(values: readonly number[]): number {
  const sorted = values.toSorted((a, b) => a - b);
  const middle = sorted.length / 2;
  // Four values give positions 1 and 2, and three give position 1 twice, so the middle one is
  // averaged with itself. An empty list gives NaN.
  const [left = Number.NaN, right = Number.NaN] = [
    sorted[Math.ceil(middle) - 1],
    sorted[Math.floor(middle)],
  ];
  return (left + right) / 2;
}

/**
 * Gives 0 for an empty list, where the median gives NaN.
 */
export function meanOf(values: readonly number[]): number {
  return sumOf(values) / Math.max(1, values.length);
}

export function sumOf(values: readonly number[]): number {
  return values.reduce((sum, value) => sum + value, 0);
}

/** The value below which this share of the others lies. */
export function quantileOf(values: readonly number[], share: number): number {
  const sorted = values.toSorted((a, b) => a - b);
  // A share of 1 would point past the end, so it is capped at the largest value.
  return sorted[Math.min(sorted.length - 1, Math.floor(share * sorted.length))] ?? Number.NaN;
}
