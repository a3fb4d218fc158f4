import { isHedgeableName } from '../../agent/asr/perception/nameHedge.ts';
import { type ByPolicy, POLICIES, type Policy, type ReplayedLine } from './policies.ts';
import { isScorable, type Outcome, outcomeOf, type Verdict } from './verdicts.ts';
import { emptyTotals, lambdaStar } from './windowBootstrap.ts';

export const BUCKETS = [
  { name: '<2s', from: 0, to: 2000 },
  { name: '2-5s', from: 2000, to: 5000 },
  { name: '5-15s', from: 5000, to: 15_000 },
  { name: '15s+', from: 15_000, to: Infinity },
] as const;

/** What each policy does to a line. */
export interface LineScore {
  readonly goldName: string | null;
  /** The verdict on the model's name for the speaker. */
  readonly base: Verdict;
  readonly fired: boolean;
  /** The known person who contradicts the name, or empty if nobody does. */
  readonly priorName: string;
  readonly verdict: ByPolicy<Verdict>;
  /** Whether the line counts. */
  readonly inD: boolean;
  readonly outcome: ByPolicy<Outcome>;
}

export interface ScoredLine extends LineScore {
  readonly k: number;
  readonly durMs: number;
  /** The model's name for the speaker. */
  readonly claim: string;
  readonly isSelfLabelled: boolean;
}

export function scoreLine({ verdict, fired, gold, opinion }: ReplayedLine): LineScore {
  const base = verdict.BASELINE;
  const inD = isScorable(base);
  return {
    goldName: inD ? (gold ?? null) : null,
    base,
    fired,
    priorName: fired ? (opinion?.name ?? '') : '',
    verdict,
    inD,
    outcome: {
      BASELINE: outcomeOf(base),
      HEDGE: outcomeOf(verdict.HEDGE),
      RENAME: outcomeOf(verdict.RENAME),
      RENAME_SG: outcomeOf(verdict.RENAME_SG),
    },
  };
}

/** Counts what the known voices changed, and how much of that the labels can judge. */
export function countChanges(lines: readonly ScoredLine[]) {
  const fired = lines.filter((line) => line.fired);
  const verified = fired.filter(({ inD }) => inD);
  const unverified = fired.filter(({ inD }) => !inD);
  const emitted = (outcome: Outcome) =>
    verified.filter(({ outcome: { BASELINE } }) => BASELINE === outcome);
  const turned = (from: Outcome, policy: Policy, to: Outcome) =>
    emitted(from).filter(({ outcome }) => outcome[policy] === to).length;
  return {
    fired: fired.length,
    verified: verified.length,
    /** Wrong names that withholding removes. */
    caught: emitted('wrong').length,
    /** Right names that withholding removes. */
    cost: emitted('correct').length,
    w2c: turned('wrong', 'RENAME', 'correct'),
    w2w: turned('wrong', 'RENAME', 'wrong'),
    c2w: turned('correct', 'RENAME', 'wrong'),
    c2c: turned('correct', 'RENAME', 'correct'),
    sgW2C: turned('wrong', 'RENAME_SG', 'correct'),
    sgC2W: turned('correct', 'RENAME_SG', 'wrong'),
    unverified: unverified.length,
    sgUnverified: unverified.filter(({ isSelfLabelled }) => !isSelfLabelled).length,
    firedOnSelf: fired.filter(({ isSelfLabelled }) => isSelfLabelled).length,
  };
}

export type Changes = ReturnType<typeof countChanges>;

/** Counts the others' lines that have a name, and those among them that the labels can judge. */
export function countCoverage(lines: readonly ScoredLine[]): { named: number; scorable: number } {
  const named = lines.filter(
    ({ claim, base }) => isHedgeableName(claim) && base !== 'rejected' && base !== 'self',
  );
  const scorable = named.filter(({ base }) => base === 'correct' || base === 'wrong');
  return { named: named.length, scorable: scorable.length };
}

/** Returns the figures for lines of a certain length. */
export function bucketFigures(
  all: readonly ScoredLine[],
  { from, to }: { readonly from: number; readonly to: number },
) {
  const lines = all.filter(({ durMs }) => durMs >= from && durMs < to);
  const scorable = lines.filter(({ inD }) => inD);
  const totals = emptyTotals();
  for (const { outcome } of scorable) {
    for (const policy of POLICIES) totals[policy][outcome[policy]] += 1;
  }
  const crossover = lambdaStar(totals, 'RENAME');
  return { n: scorable.length, totals, changes: countChanges(lines), lambdaStar: crossover };
}
