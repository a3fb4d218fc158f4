/*
 * Turns the results of the policy comparison into aligned console tables. The observed totals
 * supply the point values, and the intervals come from passing a function to `intervalOf`, which
 * applies it to resampled totals. Rows go through `tableRow` with a list of widths, so the header,
 * the cells and the widths of a table must stay in the same order. The bucket table and the error
 * shares start from scored lines instead and split them by duration. Nothing is stored between
 * calls.
 */
import { type Policy, POLICIES } from './policies.ts';
import { share, signed } from './reportText.ts';
import { BUCKETS, bucketFigures, type ScoredLine } from './scoredLines.ts';
import {
  BOOT_REPS,
  BOOT_SEED,
  type Interval,
  LAMBDAS,
  type PolicyStatistics,
  rateOf,
  utilityOf,
} from './windowBootstrap.ts';

export const OVER_WINDOWS = `(bootstrap over windows, ${BOOT_REPS} reps, seed ${BOOT_SEED})`;

/**
 * Returns the cells with a space between them, each padded to its width. A negative width aligns to the
 * left.
 */
export function tableRow(widths: readonly number[], cells: readonly (string | number)[]): string {
  return cells
    .map((cell, at) => {
      // A cell without a width gets 0 and is printed unpadded. Padding doesn't shorten, so a cell
      // longer than its width pushes the rest of its row to the right.
      const width = widths[at] ?? 0;
      return width < 0 ? String(cell).padEnd(-width) : String(cell).padStart(width);
    })
    .join(' ');
}

/**
 * A rate cell such as "0.512 [0.498,0.527]" takes 19 characters, so 21 leaves a gap between the
 * columns.
 */
const POLICY_WIDTHS = [-10, 5, 5, 6, 1, 21, 21, 21];

/** Prints how often each policy results in a right name, a wrong one or none. */
export function printPolicies({ totals, intervalOf }: PolicyStatistics): void {
  const header = ['policy', 'corr', 'wrong', 'hedged', '|', 'hitRate', 'wrongRate', 'hedgeRate'];
  console.log(tableRow(POLICY_WIDTHS, header));
  for (const policy of POLICIES) {
    const { correct, wrong, hedged } = totals[policy];
    const rates = (['correct', 'wrong', 'hedged'] as const).map((outcome) => {
      // Must read `drawn`, not `totals`: with the observed totals, each resample would give the
      // same rate and the interval would shrink to a point.
      const { low, high } = intervalOf((drawn) => rateOf(drawn[policy], outcome));
      const rate = rateOf(totals[policy], outcome).toFixed(3);
      return `${rate} [${low.toFixed(3)},${high.toFixed(3)}]`;
    });
    console.log(tableRow(POLICY_WIDTHS, [policy, correct, wrong, hedged, '|', ...rates]));
  }
}

export function printUtilities({ totals }: PolicyStatistics): void {
  // Has room for the policy and four lambdas. A further lambda would be printed without padding.
  const widths = [-10, 9, 9, 9, 9];
  console.log(tableRow(widths, ['policy', ...LAMBDAS.map((lambda) => `U(λ=${lambda})`)]));
  for (const policy of POLICIES) {
    const utilities = LAMBDAS.map((lambda) => utilityOf(totals[policy], lambda));
    console.log(tableRow(widths, [policy, ...utilities]));
  }
}

/** Prints how much better each policy is than withholding. */
export function printContrasts(statistics: PolicyStatistics, arms: readonly Policy[]): void {
  for (const arm of arms) {
    for (const lambda of LAMBDAS) {
      // Used for the observed totals and for the resampled ones. Both utilities come from the same
      // totals, so the interval is that of the paired difference, not of two separate utilities.
      const difference = (totals: PolicyStatistics['totals']) =>
        utilityOf(totals[arm], lambda) - utilityOf(totals.HEDGE, lambda);
      const interval = intervalText(statistics.intervalOf(difference), 1);
      const observed = signed(difference(statistics.totals), 1);
      console.log(`    ${arm.padEnd(10)} λ=${lambda}  ΔU ${observed}  ${interval}`);
    }
  }
}

export function printCrossovers({ crossoverOf }: PolicyStatistics, never: string): void {
  for (const arm of ['RENAME', 'RENAME_SG'] as const) {
    const { value, low, high, neverLoses } = crossoverOf(arm);
    // A crossover may have no lower bound, which is shown as "n/a". `neverLoses` is a fraction, so
    // 0.125 is printed as 12.5%, followed by the caller's wording in `never`.
    const from = low === undefined ? 'n/a' : lambdaText(low);
    console.log(
      `    ${arm.padEnd(10)} λ* = ${lambdaText(value)}   95% CI [${from}, ${lambdaText(high)}]   (${(100 * neverLoses).toFixed(1)}% of resamples: ${never})`,
    );
  }
}

/** Formats an interval, with a star if the difference can hardly be chance. */
export function intervalText(interval: Interval, decimals: number): string {
  const { low, high } = interval;
  return `[${signed(low, decimals)}, ${signed(high, decimals)}]${starOf(interval)}`;
}

/**
 * Stars an interval that lies wholly above or below 0; a bound of exactly 0 gets no star. The test
 * uses unrounded bounds, so 0.04 to 2.3 at one decimal reads "[+0.0, +2.3] *".
 */
export function starOf({ low, high }: Interval): string {
  return low > 0 || high < 0 ? ' *' : '';
}

export function lambdaText(value: number): string {
  return Number.isFinite(value) ? value.toFixed(2) : '∞';
}

const BUCKET_HEADER =
  'bucket n baseHit hedgeHit renHit renSGHit | baseWrong hedgeWrong renWrong | catch cost w→c c→w unver λ*';
/**
 * One width for each of the 17 words in the header. The last is λ*, which `printBuckets` cuts off
 * with `slice(0, 16)` if there is no crossover to show.
 */
const BUCKET_WIDTHS = [-7, 4, 8, 9, 8, 9, 1, 10, 11, 9, 1, 6, 5, 5, 5, 6, 6];

/** Prints what each policy does to short and to long lines. */
export function printBuckets(lines: readonly ScoredLine[], hasCrossover: boolean): void {
  const print = (cells: readonly (string | number)[]) =>
    console.log(tableRow(BUCKET_WIDTHS, hasCrossover ? cells : cells.slice(0, 16)));
  print(BUCKET_HEADER.split(' '));
  for (const bucket of BUCKETS) {
    // `n` counts only the lines that the labels can judge, but `changes` covers all lines in the
    // bucket, so "unver" can be larger than `n`.
    const { n, totals, changes, lambdaStar } = bucketFigures(lines, bucket);
    // `share` divides by at least 1, so a full row would show rates of 0.000 that nobody measured.
    if (n === 0) {
      print([bucket.name, 0]);
      continue;
    }
    print([
      bucket.name,
      n,
      ...POLICIES.map((policy) => share(totals[policy].correct, n)),
      '|',
      ...POLICIES.slice(0, 3).map((policy) => share(totals[policy].wrong, n)),
      '|',
      changes.caught,
      changes.cost,
      changes.w2c,
      changes.c2w,
      changes.unverified,
      lambdaText(lambdaStar),
    ]);
  }
}

/** Returns how the model's wrong names are spread over short and long lines. */
export function errorShares(lines: readonly ScoredLine[]): string {
  const wrong = lines.filter(({ outcome: { BASELINE } }) => BASELINE === 'wrong');
  return BUCKETS.map(({ name, from, to }) => {
    // The upper bound is exclusive, so a line of exactly 2000 ms counts in "2-5s" and not in "<2s"
    // as well.
    const inside = wrong.filter(({ durMs }) => durMs >= from && durMs < to).length;
    return `${name} ${((100 * inside) / Math.max(1, wrong.length)).toFixed(0)}%`;
  }).join('  ');
}
