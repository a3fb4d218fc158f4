/** Prints one figure as `name: value unit`. Ratios have no unit. */
export type Report = (name: string, value: number, unit?: string) => void;

/** A bench is the default export of the file with its name. */
export type Bench = (report: Report) => Promise<void>;

export const printFigure: Report = (name, value, unit) => {
  const text = Number.isInteger(value) ? String(value) : value.toPrecision(4);
  console.log(`${name}: ${text}${unit ? ` ${unit}` : ''}`);
};
