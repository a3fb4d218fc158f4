/** Formats a share with this number of decimals. A share of nothing is 0. */
export function share(part: number, whole: number, decimals = 3): string {
  return (part / Math.max(1, whole)).toFixed(decimals);
}

export function percent(part: number, whole: number, decimals = 1): string {
  return `${((100 * part) / Math.max(1, whole)).toFixed(decimals)}%`;
}

/** Formats a number with a sign, even if it is positive. */
export function signed(value: number, decimals: number): string {
  return `${value >= 0 ? '+' : ''}${value.toFixed(decimals)}`;
}

/** Formats a time within a recording, such as "7:05". */
export function clock(seconds: number): string {
  const rest = String(Math.floor(seconds % 60)).padStart(2, '0');
  return `${Math.floor(seconds / 60)}:${rest}`;
}

/** Prints a heading, and any lines that belong to it, between two rules. */
export function printHeading(width: number, ...lines: readonly string[]): void {
  const rule = '='.repeat(width);
  console.log(['', rule, ...lines, rule].join('\n'));
}
