/** Anything said longer ago than this needs no card any more. */
export const LATE_MS = 3 * 60_000;

/** Returns whether a window is one from before an outage, whose topics get no card. */
export const isLateForCard = (windowStartMs: number): boolean =>
  Date.now() - windowStartMs > LATE_MS;
