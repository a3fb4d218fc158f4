import type { GoldSegment } from './recording.ts';
import { overlapMs, type Span } from './spans.ts';

/** The least that a name must speak in a span, in milliseconds, for the span to be scored by it. */
export const COVER_MS = 800;

/** The least share of the span. */
export const COVER_FRAC = 0.6;

/** What is scored of an utterance: one stretch, or the speech in it. */
export interface ScoredSpan {
  readonly intervals: readonly Span[];
  readonly durationMs: number;
}

export function wholeSpan({ a, b }: Span): ScoredSpan {
  return { intervals: [{ a, b }], durationMs: b - a };
}

/** Who speaks most in the span, if that is enough of it to go by. */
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

/** The milliseconds that each name speaks in the intervals. */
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

/** The largest total; of equal ones the name that was met first. */
export function largest(
  totals: ReadonlyMap<string, number>,
): { name: string; total: number } | undefined {
  let top: { name: string; total: number } | undefined;
  for (const [name, total] of totals) if (!top || total > top.total) top = { name, total };
  return top;
}

/** The entries, the largest first; equal ones in the order in which they were met. */
export function mostFirst(totals: ReadonlyMap<string, number>): [name: string, total: number][] {
  return [...totals].toSorted(([, a], [, b]) => b - a);
}
