import { type ByPolicy, POLICIES, type Policy } from './policies.ts';
import type { Outcome } from './verdicts.ts';

export const BOOT_REPS = 5000;
export const BOOT_SEED = 20260822;

/** How many right names one wrong name outweighs. */
export const LAMBDAS = [1, 2, 3, 5] as const;

/** The limits of the middle 95% of all resamples. */
const LOW = Math.floor(0.025 * BOOT_REPS);
const HIGH = Math.floor(0.975 * BOOT_REPS);

export type Counts = Record<Outcome, number>;
export type Totals = ByPolicy<Counts>;

export interface Interval {
  readonly low: number;
  readonly high: number;
}

/** The λ above which it is better to withhold a name than to replace it. */
export interface Crossover {
  /** Infinity if replacing causes no more wrong names. */
  readonly value: number;
  /** Undefined if hardly any resample has a crossover. */
  readonly low: number | undefined;
  readonly high: number;
  /** The share of resamples without a crossover. */
  readonly neverLoses: number;
}

/**
 * Statistics over resampled windows. Windows are drawn instead of lines, because the lines of one
 * window aren't independent evidence.
 */
export interface PolicyStatistics {
  readonly totals: Totals;
  /** Returns the middle 95% of the statistic over all resamples. */
  intervalOf(statistic: (totals: Totals) => number): Interval;
  crossoverOf(arm: Policy): Crossover;
}

/** Returns the positions of windows drawn at random, which are the same in every run. */
export function resampleWindows(count: number): number[][] {
  const draw = mulberry32(BOOT_SEED);
  return Array.from({ length: BOOT_REPS }, () =>
    Array.from({ length: count }, () => Math.floor(draw() * count)),
  );
}

export function createPolicyStatistics(
  windows: readonly number[],
  resamples: readonly (readonly number[])[],
  lines: readonly { readonly k: number; readonly outcome: ByPolicy<Outcome> }[],
): PolicyStatistics {
  const byWindow = new Map(windows.map((k) => [k, emptyTotals()]));
  for (const { k, outcome } of lines) {
    const totals = byWindow.get(k);
    if (totals) for (const policy of POLICIES) totals[policy][outcome[policy]] += 1;
  }
  const all = [...byWindow.values()];
  const resampled = resamples.map((positions) => sumOf(positions.flatMap((at) => all[at] ?? [])));
  const totals = sumOf(all);
  return {
    totals,
    intervalOf: (statistic) => percentileInterval(resampled.map(statistic)),
    crossoverOf(arm) {
      const crossovers = resampled.map((drawn) => lambdaStar(drawn, arm));
      const finite = crossovers.filter(Number.isFinite).toSorted((a, b) => a - b);
      return {
        value: lambdaStar(totals, arm),
        low: finite[LOW],
        high: finite[HIGH] ?? Infinity,
        neverLoses: 1 - finite.length / crossovers.length,
      };
    },
  };
}

export function percentileInterval(values: readonly number[]): Interval {
  const sorted = values.toSorted((a, b) => a - b);
  return { low: sorted[LOW] ?? Number.NaN, high: sorted[HIGH] ?? Number.NaN };
}

export function rateOf({ correct, wrong, hedged }: Counts, outcome: Outcome): number {
  const sum = correct + wrong + hedged;
  return sum === 0 ? 0 : { correct, wrong, hedged }[outcome] / sum;
}

export function utilityOf({ correct, wrong }: Counts, lambda: number): number {
  return correct - lambda * wrong;
}

export function lambdaStar(totals: Totals, arm: Policy): number {
  const moreWrong = totals[arm].wrong - totals.HEDGE.wrong;
  return moreWrong <= 0 ? Infinity : (totals[arm].correct - totals.HEDGE.correct) / moreWrong;
}

export function emptyTotals(): Totals {
  const none = () => ({ correct: 0, wrong: 0, hedged: 0 });
  return { BASELINE: none(), HEDGE: none(), RENAME: none(), RENAME_SG: none() };
}

function sumOf(all: readonly Totals[]): Totals {
  const sum = emptyTotals();
  for (const totals of all) {
    for (const policy of POLICIES) {
      sum[policy].correct += totals[policy].correct;
      sum[policy].wrong += totals[policy].wrong;
      sum[policy].hedged += totals[policy].hedged;
    }
  }
  return sum;
}

/** Returns a generator of pseudo-random numbers from 0 up to 1, which are the same in every run. */
export function mulberry32(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}
