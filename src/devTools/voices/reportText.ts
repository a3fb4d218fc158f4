/** The part of the whole with so many decimals; of nothing it is 0. */
export function share(part: number, whole: number, decimals = 3): string {
  return (part / Math.max(1, whole)).toFixed(decimals);
}

export function percent(part: number, whole: number, decimals = 1): string {
  return `${((100 * part) / Math.max(1, whole)).toFixed(decimals)}%`;
}

/** With a plus where there is no minus. */
export function signed(value: number, decimals: number): string {
  return `${value >= 0 ? '+' : ''}${value.toFixed(decimals)}`;
}

/** A time within a recording, as "7:05". */
export function clock(seconds: number): string {
  const rest = String(Math.floor(seconds % 60)).padStart(2, '0');
  return `${Math.floor(seconds / 60)}:${rest}`;
}

/** Prints a heading between two rules, with what else belongs to it. */
export function printHeading(width: number, ...lines: readonly string[]): void {
  const rule = '='.repeat(width);
  console.log(['', rule, ...lines, rule].join('\n'));
}
