/*
 * Prints a comparison of the four naming policies to the console, section by section. The rates,
 * differences and utilities come from the bootstrap statistics, the counts of fixes and damage
 * from the ready-made changes, and the details by duration and by name from the scored lines.
 * Apart from differences and sums over these inputs nothing is scored here, so the sections don't
 * depend on each other and their order only shapes the report.
 */
import { largestFirst } from './goldJoin.ts';
import type { NameResolver } from './names.ts';
import {
  errorShares,
  intervalText,
  OVER_WINDOWS,
  printBuckets,
  printContrasts,
  printCrossovers,
  printPolicies,
  printUtilities,
} from './policyTables.ts';
import { percent, printHeading, share, signed } from './reportText.ts';
import { type Changes, type countCoverage, type ScoredLine } from './scoredLines.ts';
import { type PolicyStatistics, rateOf } from './windowBootstrap.ts';

const WIDTH = 96;

/** Prints the four policies side by side, with what can and can't be concluded from them. */
export function printPolicyReport(
  statistics: PolicyStatistics,
  lines: readonly ScoredLine[],
  changes: Changes,
  coverage: ReturnType<typeof countCoverage>,
  canon: NameResolver,
): void {
  printPolicies(statistics);
  printDifferences(statistics);
  printHeading(
    WIDTH,
    'U(λ) = correct − λ·wrong  —  the PRE-REGISTERED decision rule (human gold alone)',
  );
  printUtilities(statistics);
  console.log(`\n  contrasts vs HEDGE ${OVER_WINDOWS}:`);
  // HEDGE is the reference of these contrasts, so it isn't in the list itself.
  printContrasts(statistics, ['RENAME', 'RENAME_SG', 'BASELINE']);
  console.log('\n  CROSSOVER λ* (above it HEDGE wins, below it the arm wins):');
  printCrossovers(statistics, 'arm never loses at any λ');
  printCatches(changes);
  printUnverified(changes, coverage);
  printUnmappable(lines, canon);
  printHeading(WIDTH, 'BY SPAN DURATION (this workstream knows 2-5s carries most of the error)');
  printBuckets(lines, false);
  console.log(`\n  share of ALL baseline errors by bucket: ${errorShares(lines)}`);
  printEveryChange(lines);
}

function printDifferences({ totals, intervalOf }: PolicyStatistics): void {
  console.log(`\nΔ vs BASELINE ${OVER_WINDOWS}:`);
  for (const policy of ['HEDGE', 'RENAME', 'RENAME_SG'] as const) {
    for (const [label, outcome] of [
      ['hit', 'correct'],
      ['wrong', 'wrong'],
      ['hedge', 'hedged'],
    ] as const) {
      // The same function gives the point estimate from the totals and is handed to intervalOf for
      // the interval. It has to read both rates from its argument: if it used the outer totals for
      // one of them, the interval would no longer describe the difference between two policies on
      // the same draw.
      const difference = (drawn: typeof totals) =>
        rateOf(drawn[policy], outcome) - rateOf(drawn.BASELINE, outcome);
      console.log(
        `  ${policy.padEnd(10)} Δ${label.padEnd(6)} ${signed(difference(totals), 3)}  ${intervalText(intervalOf(difference), 3)}`,
      );
    }
  }
}

function printCatches(changes: Changes): void {
  const { fired, verified, caught, cost, w2c, w2w, c2w, c2c, sgW2C, sgC2W } = changes;
  const ratio = share(caught, cost, 2);
  printHeading(
    WIDTH,
    'CATCH / COST vs BASELINE (a "catch" removes a wrong name, a "cost" destroys a correct one)',
  );
  // HEDGE and RENAME share caught and cost because both act on the same fired lines; they differ
  // only in what replaces the name. With 9 wrong names corrected and 3 correct ones spoiled, the
  // net gain over BASELINE is 6. If the self-guarded policy keeps 7 of those 9 fixes, guarding
  // costs 2.
  console.log(`  prior fired & disagreed on : ${fired} utterances (${verified} of them scorable)
  HEDGE  catch ${caught} / cost ${cost}  = ${ratio}
  RENAME catch ${caught} / cost ${cost}  = ${ratio}   (same fire set — the names removed are identical)
  RENAME net, i.e. what it PUT BACK:
    wrong → correct  (verified FIX)     : ${w2c}
    wrong → wrong    (still wrong)      : ${w2w}
    correct → wrong  (verified DAMAGE)  : ${c2w}
    correct → correct (name-only shift) : ${c2c}
    net verified gain vs BASELINE       : ${w2c - c2w}
    net verified gain vs HEDGE          : ${w2c} correct recovered, ${c2w} new wrong names created
  RENAME-SELF-GUARDED (amendment): verified fixes ${sgW2C} (vs ${w2c}), verified damage ${sgC2W} (vs ${c2w})
    ⇒ guarding self costs ${w2c - sgW2C} verified fix(es) and ${c2w - sgC2W} verified damage`);
}

function printUnverified(
  changes: Changes,
  { named, scorable }: ReturnType<typeof countCoverage>,
): void {
  const { fired, verified, unverified, sgUnverified, firedOnSelf, w2c, c2w, sgW2C } = changes;
  printHeading(WIDTH, "RENAME's UNVERIFIED SURFACE — the argument voicePrior rejected it on");
  // Both percentages are shares of the named utterances, so the scorable part and the rest add up
  // to the whole: 60 scorable of 100 named leaves 40 outside. The figures after "header claims"
  // are fixed text for comparison and don't follow the data.
  console.log(`  named model utterances            : ${named}
    inside gold coverage (scorable) : ${scorable}  (${percent(scorable, named)})
    OUTSIDE gold coverage           : ${named - scorable}  (${percent(named - scorable, named)})   ← header claims 43.6%
  renames made                      : ${fired}
    VERIFIED  (gold can adjudicate) : ${verified}
      of which verified fixes       : ${w2c}
      of which verified damage      : ${c2w}
    UNVERIFIED (gold cannot)        : ${unverified}   ← header claims ~53
      of which on isZarn/self lines : ${firedOnSelf}   ← RENAME-self-guarded removes these
    UNVERIFIED under RENAME-self-guarded : ${sgUnverified}
  unverified : verified-fix ratio   : ${share(unverified, w2c, 2)} : 1   (self-guarded ${share(sgUnverified, sgW2C, 2)} : 1)
  unverified : all-verified ratio   : ${share(unverified, verified, 2)} : 1`);
}

/**
 * Returns the new names that the reference scorer doesn't know. It would call them wrong even if they
 * were right.
 */
export function unmappableNames(lines: readonly ScoredLine[], canon: NameResolver): string[] {
  // Renames outside the gold coverage are left out, since they are never scored and so can't be
  // called wrong. A name is returned once for each rename, duplicates included.
  return lines
    .filter(({ fired, inD, priorName }) => fired && inD && canon(priorName) === undefined)
    .map(({ priorName }) => priorName);
}

function printUnmappable(lines: readonly ScoredLine[], canon: NameResolver): void {
  const names = unmappableNames(lines, canon);
  // The names are listed without duplicates, while the number printed before them counts renames:
  // three renames to one unknown name show as 3 and a single name.
  const what =
    names.length > 0
      ? ` — ${[...new Set(names)].join(', ')} (all scored WRONG by construction)`
      : ' (no scorer artifact)';
  console.log(
    `  ⚠ renames whose name the reference scorer cannot map, on gold-covered spans: ${names.length}${what}`,
  );
}

function printEveryChange(lines: readonly ScoredLine[]): void {
  console.log('\n  every change the prior made, by claim → prior name:');
  const changes = new Map<string, number>();
  for (const { fired, claim, priorName, inD, outcome } of lines) {
    if (!fired) continue;
    const what = inD ? `base ${outcome.BASELINE} → rename ${outcome.RENAME}` : 'UNVERIFIED';
    // The outcome is part of the key, so one pair of names can take several rows. Two scored
    // renames from Mika to Dora with equal outcomes and one unverified rename give a row with 2x
    // and another with 1x.
    const key = `${claim} → ${priorName} [${what}]`;
    changes.set(key, (changes.get(key) ?? 0) + 1);
  }
  for (const [key, times] of largestFirst(changes)) {
    console.log(`    ${String(times).padStart(3)}x  ${key}`);
  }
}
