/*
 * Measures what an explicit Gemini cache changes by gathering each case twice, one run after the
 * other, and comparing the two outcomes. For each case, runCacheAb gets the baseline leg and then
 * the cached leg from runVariant, stores them as a pair, and computes the totals afresh from all
 * pairs so far. The cached leg hands the warmer's warmCache to the run and calls finish
 * afterwards, which reports on the cache and deletes it. The warmer remembers its cache between
 * those two calls, so legs must not overlap. renderCacheAb and caseLine turn a report into console
 * text.
 */
import type { GeminiCacheWarmer } from './contextCaches.ts';
import type { GatherCase } from './gatherCases.ts';
import { type GatherOutcome, type GatherPorts, runForcedGather } from './gatherRun.ts';

export const DEFAULT_CACHE_AB_MODEL = 'gemini-3.5-flash';

/**
 * Only the turn limit and the runner come from the caller's ports. The engine is put together in
 * runVariant from the key and the model.
 */
export interface CacheAbDeps extends Pick<GatherPorts, 'maxTurns' | 'runGather'> {
  readonly googleApiKey: string;
  readonly model: string;
  /**
   * One warmer serves all cases. It keeps the last result until finish is called, so each cached
   * leg has to end with that call.
   */
  readonly cacheWarmer: GeminiCacheWarmer;
  /** Called after each case with the results so far. */
  readonly onCase?: ((report: CacheAbReport) => Promise<void>) | undefined;
}

/**
 * The card and the tool names shrink to a flag and a count, while the run's other figures pass
 * through unchanged.
 */
export interface CacheLegOutcome extends Omit<GatherOutcome, 'card' | 'toolNames'> {
  readonly variant: 'baseline' | 'cached';
  readonly cardEmitted: boolean;
  readonly toolCallCount: number;
  /** The size of the cache, or undefined if none was created. */
  readonly cachedPrefixTokens?: number | undefined;
  /**
   * Why the cache couldn't be created. The run goes on without one, so a leg can have this and
   * still be ok.
   */
  readonly cacheError?: string | undefined;
}

export interface CacheCaseDiff {
  readonly caseId: string;
  readonly baseline: CacheLegOutcome;
  readonly cached: CacheLegOutcome;
}

export interface CacheAbTotals {
  readonly cases: number;
  /** Cases that finished both with and without a cache. Costs and cards only cover these. */
  readonly compared: number;
  /** Compared cases whose costs are known. */
  readonly priced: number;
  readonly baselineCostUsd: number;
  readonly cachedCostUsd: number;
  /**
   * Counted over all cases, even those whose runs failed. Together with casesBelowFloor it adds up
   * to cases.
   */
  readonly casesCacheCreated: number;
  readonly casesBelowFloor: number;
  readonly minCachedPrefixTokens?: number | undefined;
  readonly maxCachedPrefixTokens?: number | undefined;
  /**
   * Covers all cases, unlike the costs. A run that reported no figure adds 0.
   */
  readonly totalCacheReadTokens: number;
  readonly baselineEmitted: number;
  readonly cachedEmitted: number;
  /**
   * The cached cost divided by the baseline's, or undefined if the baseline's sum is 0, as it is
   * when no case is priced.
   */
  readonly costRatio?: number | undefined;
}

export interface CacheAbReport {
  readonly model: string;
  readonly cases: readonly CacheCaseDiff[];
  readonly totals: CacheAbTotals;
}

/**
 * Runs each case without a cache and then with one. Nothing runs in parallel, so that the invoice can
 * be read.
 */
export async function runCacheAb(
  cases: readonly GatherCase[],
  deps: CacheAbDeps,
): Promise<CacheAbReport> {
  const { model, onCase } = deps;
  const diffs: CacheCaseDiff[] = [];
  // Each report refers to the same growing array, but its totals are computed at that moment. A
  // callback that keeps a report will see later cases appear in it.
  const report = (): CacheAbReport => ({ model, cases: diffs, totals: totalsOf(diffs) });
  for (const one of cases) {
    const baseline = await runVariant(one, 'baseline', deps);
    diffs.push({ caseId: one.id, baseline, cached: await runVariant(one, 'cached', deps) });
    // The next case waits for this callback, and a rejection ends the comparison.
    await onCase?.(report());
  }
  return report();
}

/** Runs without work tools, repositories and archive, since only the prompt matters here. */
async function runVariant(
  one: GatherCase,
  variant: CacheLegOutcome['variant'],
  { googleApiKey, model, cacheWarmer, maxTurns, runGather }: CacheAbDeps,
): Promise<CacheLegOutcome> {
  const isCached = variant === 'cached';
  const { card, toolNames, ...outcome } = await runForcedGather(one, {
    engine: { provider: 'google', model, apiKey: googleApiKey },
    maxTurns,
    runGather,
    ...(isCached && { warmCache: cacheWarmer.warmCache }),
  });
  // The run is over at this point, so deleting the cache can't take it from a turn that still
  // needs it. For the baseline, spreading false adds no fields and leaves the warmer alone.
  return {
    variant,
    cardEmitted: card !== null,
    toolCallCount: toolNames.length,
    ...outcome,
    // Deletes the cache, so that none outlives its case.
    ...(isCached && (await cacheWarmer.finish())),
  };
}

/**
 * Narrows the cases in two steps, from all to compared to priced. Of three cases where one fails
 * and another has no known cost, cases is 3, compared is 2 and priced is 1.
 */
function totalsOf(diffs: readonly CacheCaseDiff[]): CacheAbTotals {
  const compared = diffs.filter(({ baseline, cached }) => baseline.ok && cached.ok);
  // A cost of 0 is a known cost. Only undefined on either side excludes the case, so that both
  // sums cover the same cases.
  const priced = compared.filter(
    ({ baseline, cached }) =>
      baseline.estimatedCostUsd !== undefined && cached.estimatedCostUsd !== undefined,
  );
  const cost = (variant: 'baseline' | 'cached') =>
    priced.reduce((sum, diff) => sum + (diff[variant].estimatedCostUsd ?? 0), 0);
  // flatMap drops the empty arrays, and with them the cases without a cache, but keeps a size of
  // 0: 5000, undefined and 0 become [5000, 0].
  const prefixes = diffs.flatMap(({ cached }) => cached.cachedPrefixTokens ?? []);
  // Without this check, the minimum of no sizes would be Infinity and the maximum -Infinity.
  const hasCache = prefixes.length > 0;
  const baselineCostUsd = cost('baseline');
  const cachedCostUsd = cost('cached');
  return {
    cases: diffs.length,
    compared: compared.length,
    priced: priced.length,
    baselineCostUsd,
    cachedCostUsd,
    casesCacheCreated: prefixes.length,
    casesBelowFloor: diffs.length - prefixes.length,
    minCachedPrefixTokens: hasCache ? Math.min(...prefixes) : undefined,
    maxCachedPrefixTokens: hasCache ? Math.max(...prefixes) : undefined,
    totalCacheReadTokens: diffs.reduce((sum, { cached }) => sum + (cached.cacheReadTokens ?? 0), 0),
    baselineEmitted: compared.filter(({ baseline }) => baseline.cardEmitted).length,
    cachedEmitted: compared.filter(({ cached }) => cached.cardEmitted).length,
    costRatio: baselineCostUsd > 0 ? cachedCostUsd / baselineCostUsd : undefined,
  };
}

/** Formats the report for the console. */
export function renderCacheAb({ model, cases, totals }: CacheAbReport): string {
  const { compared, casesBelowFloor, minCachedPrefixTokens, costRatio } = totals;
  // A line that doesn't apply becomes false here and is removed at the end.
  const lines = [
    '',
    `══ explicit-cache A/B: ${model} — baseline (no cache) vs cached ══`,
    `  cases:                 ${totals.cases}`,
    compared < totals.cases &&
      `  ❌ failed:             ${totals.cases - compared} case(s), which cards and costs leave out`,
    `  cache created:         ${totals.casesCacheCreated}/${totals.cases} (head cleared the create floor)`,
    casesBelowFloor > 0 &&
      `  ⚠️ below floor:         ${casesBelowFloor} case(s) — head under the create minimum → ran full-rate (inspect: no integrations?)`,
    minCachedPrefixTokens !== undefined &&
      `  cached-prefix tokens:  ${minCachedPrefixTokens}–${totals.maxCachedPrefixTokens} (must be ≥ 4096 for gemini-3.5-flash)`,
    `  cache-read tokens:     ${totals.totalCacheReadTokens} total (in-band "prefix matched" signal — NOT a billed discount)`,
    `  emitted:               baseline ${totals.baselineEmitted}/${compared}, cached ${totals.cachedEmitted}/${compared}`,
    `  full-rate cost:        baseline $${totals.baselineCostUsd.toFixed(6)} · cached $${totals.cachedCostUsd.toFixed(6)}`,
    totals.priced < compared &&
      `  ⚠️ no price:            for ${compared - totals.priced} case(s), which the costs leave out`,
    costRatio !== undefined &&
      `  cost ratio:            ${costRatio.toFixed(3)}× — EXPECTED ≈1.00 (cache billed full-rate by design; savings are on the invoice)`,
    '',
    '  ── per case ──',
    ...cases.map(caseLine),
    '',
    '  ⚖️  GROUND TRUTH = the AI Studio per-model invoice delta (~24h). Run this corpus, note the',
    `     invoice for ${model}; the cache-read tokens above should appear DISCOUNTED on the bill.`,
    '     If the invoice does NOT drop, the explicit discount is not engaging on this preview id.',
  ];
  // Compares with false because a test for truthiness would also remove the empty strings, which
  // are the blank lines.
  return lines.filter((line) => line !== false).join('\n');
}

/**
 * Gives a line such as "one: cache 5000tok | read 4800 | emitted Y→N | turns 3→4", with the
 * baseline to the left of each arrow.
 */
function caseLine({ caseId, baseline, cached }: CacheCaseDiff): string {
  const { cachedPrefixTokens: prefix, cacheError = '?', cacheReadTokens = 0 } = cached;
  // A failed run shows its error code in place of Y or N, so that its missing card isn't mistaken
  // for the model's decision.
  const emitted = ({ ok, cardEmitted, errorCode }: CacheLegOutcome) =>
    ok ? (cardEmitted ? 'Y' : 'N') : `FAILED(${errorCode ?? '?'})`;
  return [
    `  ${caseId}: cache ${prefix === undefined ? `NO-CACHE(${cacheError})` : `${prefix}tok`}`,
    `read ${cacheReadTokens}`,
    `emitted ${emitted(baseline)}→${emitted(cached)}`,
    `turns ${baseline.numTurns ?? '?'}→${cached.numTurns ?? '?'}`,
  ].join(' | ');
}
