/** Anything said longer ago than this needs no card any more. */
export const LATE_MS = 3 * 60_000;
