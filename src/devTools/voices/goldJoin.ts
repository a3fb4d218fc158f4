import type { GoldSegment } from './recording.ts';
import { overlapMs, type Span } from './spans.ts';

/** How long somebody must speak in a span, in milliseconds, for the span to be scored by that name. */
export const COVER_MS = 800;

/** The minimum share of the span that this must be. */
export const COVER_FRAC = 0.6;

/** The part of an utterance that is scored: the whole stretch, or only the speech in it. */
export interface ScoredSpan {
  readonly intervals: readonly Span[];
  readonly durationMs: number;
}

export function wholeSpan({ a, b }: Span): ScoredSpan {
  return { intervals: [{ a, b }], durationMs: b - a };
}

/** Returns who speaks most in the span, or undefined if that isn't enough to go by. */
export function goldNameOf(
  gold: readonly GoldSegment[],
  { intervals, durationMs }: ScoredSpan,
  nameOf: (label: string) => string = (label) => label,
): string | undefined {
  if (durationMs <= 0) return undefined;
  const top = largest(goldTotals(gold, intervals, nameOf));
  if (!top || top.total < COVER_MS) return undefined;
  return top.total / Math.max(1, durationMs) >= COVER_FRAC ? top.name : undefined;
}

/** Returns for how many milliseconds each person speaks in the intervals. */
export function goldTotals(
  gold: readonly GoldSegment[],
  intervals: readonly Span[],
  nameOf: (label: string) => string,
): Map<string, number> {
  const totals = new Map<string, number>();
  for (const { start, end, speaker } of gold) {
    addTo(totals, nameOf(speaker), overlapMs(intervals, start * 1000, end * 1000));
  }
  return totals;
}

export function addTo(totals: Map<string, number>, name: string, amount: number): void {
  if (amount > 0) totals.set(name, (totals.get(name) ?? 0) + amount);
}

/** Returns the largest total, or the first of several equal ones. */
export function largest(
  totals: ReadonlyMap<string, number>,
): { name: string; total: number } | undefined {
  let top: { name: string; total: number } | undefined;
  for (const [name, total] of totals) if (!top || total > top.total) top = { name, total };
  return top;
}

/** Returns the entries, largest first. Equal ones stay in order. */
export function largestFirst(totals: ReadonlyMap<string, number>): [name: string, total: number][] {
  return [...totals].toSorted(([, a], [, b]) => b - a);
}
