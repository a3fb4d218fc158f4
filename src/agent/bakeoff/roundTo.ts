/** The number as reports show it: to the nearest, halves away from zero. */
export function roundTo(value: number, decimals: number): number {
  return Number(value.toFixed(decimals));
}
