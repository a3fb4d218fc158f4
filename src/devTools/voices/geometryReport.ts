/*
 * Prints how the naming policies perform under each geometry and returns the same figures for
 * later use. reportGeometry handles one geometry: it turns the records into lines, computes
 * statistics on those that can be scored, and prints tables down to span duration. printSideBySide
 * then needs the returned summaries of all geometries to set them against each other. Windows and
 * resamples are passed in rather than drawn here, so the geometries can share the same bootstrap
 * draws. isSure is the common test for whether a voice match is strong enough.
 */
import type { NameResolver } from './names.ts';
import { POLICIES } from './policies.ts';
import { unmappableNames } from './policyReport.ts';
import {
  errorShares,
  lambdaText,
  printBuckets,
  printContrasts,
  printCrossovers,
  printPolicies,
  printUtilities,
  tableRow,
} from './policyTables.ts';
import { percent, printHeading, share } from './reportText.ts';
import { BUCKETS, bucketFigures, countChanges, countCoverage } from './scoredLines.ts';
import {
  EMBED_OF,
  type Geometry,
  type GeometryRecord,
  GEOMS,
  type GeometryScore,
  linesUnder,
  type PriorCounts,
  SCORE_OF,
} from './spanGeometry.ts';
import { isConfident } from './voiceOpinions.ts';
import {
  BOOT_REPS,
  BOOT_SEED,
  createPolicyStatistics,
  LAMBDAS,
  lambdaStar,
  rateOf,
  utilityOf,
} from './windowBootstrap.ts';

export const WIDTH = 100;

/** The share of lines that could be scored if every second of speech had been labelled. */
const ORACLE_CEILING = 0.722;

/**
 * What stays the same from one geometry to the next. The resamples hold positions in windows, so
 * the two must be passed as a matching pair.
 */
interface Report {
  readonly recs: readonly GeometryRecord[];
  readonly windows: readonly number[];
  readonly resamples: readonly (readonly number[])[];
  readonly canon: NameResolver;
}

/** Prints the results of the policies under a geometry, and returns the figures. */
export function reportGeometry(geometry: Geometry, prior: PriorCounts, report: Report) {
  const { recs, windows, resamples, canon } = report;
  const lines = linesUnder(recs, geometry);
  // Only these lines enter the policy statistics. Changes, coverage and buckets get the full list,
  // since they also report on lines that couldn't be scored, such as unverified renames.
  const scorable = lines.filter(({ inD }) => inD);
  const statistics = createPolicyStatistics(windows, resamples, scorable);
  const changes = countChanges(lines);
  const { named, scorable: namedScorable } = countCoverage(lines);
  const reps = new Set(recs.map(({ rep }) => rep)).size;

  printHeading(
    WIDTH,
    `${geometry} GEOMETRY — D = ${scorable.length} utterances over ${windows.length} windows x ${reps} reps`,
    `prior: embedded&fired ${prior.fired}  ·  embedded&below-gate ${prior.silent}  ·  no embedding (span < 0.4s) ${prior.none}`,
  );
  printPolicies(statistics);
  console.log('\nU(λ) = correct − λ·wrong');
  printUtilities(statistics);
  console.log(`\n  ΔU vs HEDGE (bootstrap over WINDOWS, ${BOOT_REPS} reps, seed ${BOOT_SEED}):`);
  printContrasts(statistics, ['RENAME', 'RENAME_SG']);
  // Lambda is the price of a wrong name in units of correct ones. If renaming gains 6 correct but
  // adds 3 wrong compared with hedging, the difference is 6 − 3λ, which reaches zero at λ = 2.
  // Beyond that, hedging is better.
  console.log('\n  CROSSOVER λ* (above it HEDGE wins):');
  printCrossovers(statistics, 'never loses');
  const { caught, cost, w2c, c2w, sgW2C, sgC2W, unverified, sgUnverified } = changes;
  console.log(`
  CATCH/COST — HEDGE catch ${caught} / cost ${cost} = ${share(caught, cost, 2)}
  RENAME  verified fixes ${w2c}  verified damage ${c2w}   ·   RENAME_SG fixes ${sgW2C} damage ${sgC2W}
  SCORABLE COVERAGE of named model utterances: ${namedScorable}/${named} = ${percent(namedScorable, named)}   (shipped today 56.4-60.3%, AMENDMENT-1 oracle ceiling ${percent(ORACLE_CEILING, 1)})
  UNVERIFIED RENAME SURFACE: ${unverified} unverified vs ${w2c} verified fixes = ${share(unverified, w2c, 2)} : 1   (self-guarded ${sgUnverified} : ${sgW2C} = ${share(sgUnverified, sgW2C, 2)} : 1)
  renames on gold-covered spans whose name the reference scorer cannot map: ${unmappableNames(lines, canon).length}

  BY SPAN DURATION (this geometry's SCORED duration) — full policy breakdown`);
  printBuckets(lines, true);
  console.log(
    '  λ* per bucket is RENAME vs HEDGE inside that bucket alone: (Δcorrect)/(Δwrong), ∞ = RENAME never worse.',
  );
  // Restricted to scorable lines, because an error can only be recognised where the true name is
  // known.
  printAvailability(recs.map(({ g }) => g[geometry]).filter(({ inD }) => inD));
  console.log(`  share of ALL baseline errors by bucket: ${errorShares(lines)}`);

  const { totals } = statistics;
  // Builds an object with one entry per policy. Object.fromEntries types its keys as plain
  // strings, which is why printSideBySide looks the entries up with optional chaining.
  const forEachPolicy = <Value>(value: (policy: (typeof POLICIES)[number]) => Value) =>
    Object.fromEntries(POLICIES.map((policy) => [policy, value(policy)]));
  return {
    D: scorable.length,
    table: forEachPolicy((policy) => ({
      ...totals[policy],
      hitRate: rateOf(totals[policy], 'correct'),
      wrongRate: rateOf(totals[policy], 'wrong'),
      hedgeRate: rateOf(totals[policy], 'hedged'),
    })),
    buckets: Object.fromEntries(
      BUCKETS.map((bucket) => [bucket.name, bucketFigures(lines, bucket)] as const)
        .filter(([, { n }]) => n > 0)
        .map(([name, figures]) => [name, bucketSummary(figures)]),
    ),
    U: forEachPolicy((policy) =>
      Object.fromEntries(LAMBDAS.map((lambda) => [lambda, utilityOf(totals[policy], lambda)])),
    ),
    crossover: {
      RENAME: lambdaStar(totals, 'RENAME'),
      RENAME_SG: lambdaStar(totals, 'RENAME_SG'),
    },
    catch: caught,
    cost,
    w2c,
    c2w,
    sgW2C,
    sgC2W,
    unverified,
    sgUnverified,
    named,
    namedScorable,
  };
}

/**
 * Inferred from what reportGeometry returns, so a renamed or dropped field shows up as a type
 * error in printSideBySide.
 */
type GeometrySummary = ReturnType<typeof reportGeometry>;

/**
 * Requires n above zero, as the hit rates divide by it: 12 correct of 16 gives 0.75, but an empty
 * bucket would give NaN. reportGeometry filters out empty buckets before calling this.
 */
function bucketSummary({ n, totals, changes, lambdaStar }: ReturnType<typeof bucketFigures>) {
  return {
    n,
    baseHit: totals.BASELINE.correct / n,
    renHit: totals.RENAME.correct / n,
    baseWrong: totals.BASELINE.wrong,
    w2c: changes.w2c,
    c2w: changes.c2w,
    unverified: changes.unverified,
    lambdaStar,
  };
}

/** Prints whether a known voice has anything to say where the model is wrong. */
function printAvailability(lines: readonly GeometryScore[]): void {
  // One width per column. The headings and the row below must keep the same eight columns in the
  // same order.
  const widths = [-7, 4, 13, 13, 13, 7, 13, 13];
  console.log(
    '\n  PRIOR AVAILABILITY by scored-duration bucket (does an instrument point at the errors?)',
  );
  console.log(
    tableRow(widths, ['bucket', 'n', 'opinion', 'cos>=0.45', 'fired', 'errors', 'fired', 'fixed']),
  );
  for (const { name, from, to } of BUCKETS) {
    const some = lines.filter(({ durMs }) => durMs >= from && durMs < to);
    if (some.length === 0) continue;
    // Errors are the lines that the baseline names wrongly. The last two columns are shares of
    // these, not of the bucket: with 40 lines, 10 errors, 4 of them fired on and 3 fixed, they
    // show 4 of 10 and 3 of 10.
    const errors = some.filter(({ outcome }) => outcome.BASELINE === 'wrong');
    // The share is relative to the list passed in, which for errors can be empty even though the
    // bucket isn't.
    const count = (among: readonly GeometryScore[], is: (line: GeometryScore) => boolean) => {
      const found = among.filter(is).length;
      return `${found} (${percent(found, among.length)})`;
    };
    console.log(
      tableRow(widths, [
        name,
        some.length,
        count(some, ({ priorEmbedded }) => priorEmbedded),
        count(some, isSure),
        count(some, ({ fired }) => fired),
        errors.length,
        count(errors, ({ fired }) => fired),
        count(errors, ({ fired, outcome }) => fired && outcome.RENAME === 'correct'),
      ]),
    );
  }
}

/**
 * Checks for an embedding first, so a span without one is never sure, whatever its cosine holds.
 * The limit itself sits in isConfident, while the printed headings spell out 0.45 as text, so a
 * new limit means changing those too.
 */
export function isSure({ priorEmbedded, priorTop, priorCos }: GeometryScore): boolean {
  return priorEmbedded && isConfident({ name: priorTop, cos: priorCos });
}

/**
 * Prints a block of rows for each geometry, one row per policy, followed by its coverage.
 */
export function printSideBySide(
  summary: Readonly<Record<Geometry, GeometrySummary>>,
  windows: number,
): void {
  // Fourteen widths for fourteen columns. The utility headings are fixed text, so LAMBDAS must
  // hold 1, 2, 3 and 5 in that order for the values to stand under the right ones.
  const widths = [-8, -8, -8, 5, -10, 5, 5, 6, 7, 6, 6, 6, 6, 6];
  printHeading(
    WIDTH,
    `ALL THREE GEOMETRIES SIDE BY SIDE (same ${windows}-window bootstrap universe for every arm)`,
  );
  console.log(
    tableRow(
      widths,
      'geometry embeds scores D policy corr wrong hedged hitRate U(1) U(2) U(3) U(5) λ*'.split(' '),
    ),
  );
  for (const geometry of GEOMS) {
    const { D, table, U, crossover, ...more } = summary[geometry];
    for (const policy of POLICIES) {
      // Facts about the geometry appear once, on the BASELINE row. The blanks on the other rows
      // keep the later columns in place.
      const first =
        policy === 'BASELINE'
          ? [geometry, EMBED_OF[geometry], SCORE_OF[geometry], D]
          : ['', '', '', ''];
      const counts = table[policy];
      // A crossover exists only for the two renaming policies. This test also narrows the type of
      // policy, so that the lookup in crossover compiles.
      const isArm = policy === 'RENAME' || policy === 'RENAME_SG';
      console.log(
        tableRow(widths, [
          ...first,
          policy,
          counts?.correct ?? 0,
          counts?.wrong ?? 0,
          counts?.hedged ?? 0,
          (counts?.hitRate ?? 0).toFixed(3),
          ...LAMBDAS.map((lambda) => U[policy]?.[lambda] ?? 0),
          isArm ? lambdaText(crossover[policy]) : '',
        ]),
      );
    }
    const { named, namedScorable, unverified, w2c } = more;
    console.log(
      `coverage ${percent(namedScorable, named)} of named  ·  unverified:verified-fix ${unverified} : ${w2c} = ${share(unverified, w2c, 2)} : 1`,
    );
  }
}
