/** Prints one figure as `name: value unit`. A ratio has no unit. */
export type Report = (name: string, value: number, unit?: string) => void;

/** A bench is the default export of the file that bears its name. */
export type Bench = (report: Report) => Promise<void>;

export const printFigure: Report = (name, value, unit) => {
  const text = Number.isInteger(value) ? String(value) : value.toPrecision(4);
  console.log(`${name}: ${text}${unit ? ` ${unit}` : ''}`);
};

/** The value below which the given share (0 to 1) of the samples lies. */
export function percentile(samples: readonly number[], share: number): number {
  const sorted = samples.toSorted((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? Number.NaN;
}
