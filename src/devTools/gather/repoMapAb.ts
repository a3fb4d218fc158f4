/*
 * Runs every case `repeats` times without the two map texts and then as often with them, and
 * compares how many repository tool calls the finished runs made. runRepoMapAb takes the cases one
 * after another, runCondition condenses the outcomes of runForcedGather into one summary per
 * condition, and totalsOf combines the summaries. Model, key, repository services and turn limit
 * are the same in both conditions, so that a difference can be put down to the maps. The list of
 * results grows with each case, and the totals are worked out afresh for each report.
 */
import type { ShortToolName } from '../../core/tools/definitions/access.ts';
import type { RepoServices } from '../../core/tools/localRepoServices.ts';
import { meanOf, sumOf } from '../../shared/figures.ts';
import type { GatherCase } from './gatherCases.ts';
import { type GatherPorts, runForcedGather } from './gatherRun.ts';

/**
 * The calls that are counted; a call of another tool is ignored. These are short names because
 * runForcedGather records those, and `satisfies` makes the compiler reject a name that isn't a
 * ShortToolName.
 */
export const REPO_TOOL_NAMES = [
  'grep',
  'glob',
  'read_file',
  'list_repositories',
  'git_log',
  'get_compact_repo_map',
] as const satisfies readonly ShortToolName[];

interface RepoMapAbOptions extends Pick<GatherPorts, 'maxTurns' | 'runGather'> {
  readonly googleApiKey: string;
  readonly model: string;
  readonly repoServices: RepoServices;
  /** Put at the beginning of the prompt, in one condition only. */
  readonly architectureMap: string;
  readonly compactRepoMap: string;
  readonly repeats: number;
  /** Called after each case with the results so far. */
  readonly onCase?: ((report: RepoMapAbReport) => Promise<void>) | undefined;
}

/** One case in one condition. Failed runs are counted, but nothing else about them is used. */
interface ConditionSummary {
  readonly condition: 'map-off' | 'map-on';
  /**
   * Finished runs only; together with `failed` it makes up the repeats.
   */
  readonly runs: number;
  readonly failed: number;
  readonly repoCallsPerRun: readonly number[];
  readonly meanRepoCalls: number;
  /**
   * 0 also stands for a condition without a finished run, so it has to be read together with
   * `runs`.
   */
  readonly minRepoCalls: number;
  readonly maxRepoCalls: number;
  readonly emittedCount: number;
  /** Undefined for a model without a price. */
  readonly meanCostUsd?: number | undefined;
  readonly breakdownTotals: Readonly<Record<string, number>>;
}

export interface RepoMapCaseResult {
  readonly caseId: string;
  readonly off: ConditionSummary;
  readonly on: ConditionSummary;
  /** Undefined if a condition has no finished run. */
  readonly meanRepoCallDelta?: number | undefined;
}

/** Totals of the cases that have finished runs in both conditions. */
interface RepoMapAbTotals {
  readonly cases: number;
  readonly compared: number;
  /**
   * Counted over all cases, also those that are left out of `compared`.
   */
  readonly failedRuns: number;
  readonly offMeanRepoCalls: number;
  readonly onMeanRepoCalls: number;
  readonly meanRepoCallDelta: number;
  /**
   * A plain sum over finished runs. If more runs failed in one condition than in the other, the
   * two sums cover different numbers of runs.
   */
  readonly offRepoCallsTotal: number;
  readonly onRepoCallsTotal: number;
  readonly offEmitRate: number;
  readonly onEmitRate: number;
  readonly offCostUsdTotal?: number | undefined;
  readonly onCostUsdTotal?: number | undefined;
}

export interface RepoMapAbReport {
  readonly model: string;
  readonly repeats: number;
  readonly cases: readonly RepoMapCaseResult[];
  readonly totals: RepoMapAbTotals;
}

/** Measures how often a gather looks into the code when its prompt already says where things are. */
export async function runRepoMapAb(
  cases: readonly GatherCase[],
  options: RepoMapAbOptions,
): Promise<RepoMapAbReport> {
  const { model, repeats, onCase } = options;
  const results: RepoMapCaseResult[] = [];
  // Hands out the growing `results` array itself, not a copy: a report that onCase keeps will show
  // later cases in `cases`, while its `totals` stay as they were.
  const report = (): RepoMapAbReport => ({
    model,
    repeats,
    cases: results,
    totals: totalsOf(results),
  });
  for (const one of cases) {
    const off = await runCondition(one, 'map-off', options);
    const on = await runCondition(one, 'map-on', options);
    // Without a finished run the summary's figures rest on nothing, and a difference from them
    // would look like an effect of the map. The undefined delta also keeps the case out of the
    // totals.
    const isCompared = off.runs > 0 && on.runs > 0;
    const meanRepoCallDelta = isCompared ? on.meanRepoCalls - off.meanRepoCalls : undefined;
    results.push({ caseId: one.id, off, on, meanRepoCallDelta });
    // Awaited, so the next case starts only when the callback is done, and a callback that rejects
    // ends the comparison.
    await onCase?.(report());
  }
  return report();
}

async function runCondition(
  { input, detectedTopic, detectedType }: GatherCase,
  condition: ConditionSummary['condition'],
  options: RepoMapAbOptions,
): Promise<ConditionSummary> {
  const { googleApiKey, model, repoServices, repeats, maxTurns, runGather } = options;
  // Decides on both texts together. For `map-off` they are set to undefined after the spread of
  // `input`, so an architectureMap that the case already carries doesn't get into that condition.
  const isOn = condition === 'map-on';
  const outcomes = [];
  for (let run = 0; run < repeats; run += 1) {
    outcomes.push(
      await runForcedGather(
        {
          input: { ...input, architectureMap: isOn ? options.architectureMap : undefined },
          detectedTopic,
          detectedType,
        },
        {
          engine: { provider: 'google', model, apiKey: googleApiKey },
          sources: { repoServices, compactRepoMap: isOn ? options.compactRepoMap : undefined },
          maxTurns,
          runGather,
        },
      ),
    );
  }
  // A case without a subject counts as finished too: runForcedGather returns it as ok, with no
  // calls and a cost of 0, which lowers the means.
  const finished = outcomes.filter(({ ok }) => ok);
  const calls = finished.map(({ toolNames }) => toolNames.filter(isRepoTool));
  const counts = calls.map(({ length }) => length);
  // An undefined cost is dropped here, so the list is shorter than `finished` as soon as one price
  // is missing. The mean cost is then undefined, because a mean of the priced runs alone would
  // pass for the whole condition.
  const costs = finished.flatMap(({ estimatedCostUsd }) => estimatedCostUsd ?? []);
  const breakdownTotals: Record<string, number> = {};
  // Calls grep, grep and glob give `{ grep: 2, glob: 1 }`; a tool that wasn't called has no entry.
  for (const name of calls.flat()) breakdownTotals[name] = (breakdownTotals[name] ?? 0) + 1;
  return {
    condition,
    runs: finished.length,
    failed: outcomes.length - finished.length,
    repoCallsPerRun: counts,
    meanRepoCalls: meanOf(counts),
    minRepoCalls: counts.length > 0 ? Math.min(...counts) : 0,
    maxRepoCalls: counts.length > 0 ? Math.max(...counts) : 0,
    emittedCount: finished.filter(({ card }) => card !== null).length,
    meanCostUsd: costs.length < finished.length ? undefined : meanOf(costs),
    breakdownTotals,
  };
}

function isRepoTool(name: string): boolean {
  return REPO_TOOL_NAMES.some((tool) => tool === name);
}

function totalsOf(results: readonly RepoMapCaseResult[]): RepoMapAbTotals {
  // A delta of 0 is a result and must be kept, so the test is for undefined and not for a truthy
  // value.
  const compared = results.filter(({ meanRepoCallDelta }) => meanRepoCallDelta !== undefined);
  const of = (side: 'off' | 'on') => {
    const sides = compared.map((result) => result[side]);
    const runs = sumOf(sides.map((one) => one.runs));
    // Turns the mean back into the case's sum: a mean of $0.02 over 3 finished runs gives $0.06.
    // One case without a price makes the total undefined.
    const costs = sides.flatMap((one) =>
      one.meanCostUsd === undefined ? [] : one.meanCostUsd * one.runs,
    );
    // The mean of calls weighs cases equally, however many of their runs finished, while the emit
    // rate weighs runs equally. Runs of 4 and 2 calls in one case and a single run of 0 in another
    // give (3 + 0) / 2 = 1.5, not 6 / 3 = 2.
    return {
      meanRepoCalls: meanOf(sides.map(({ meanRepoCalls }) => meanRepoCalls)),
      repoCalls: sumOf(sides.flatMap(({ repoCallsPerRun }) => repoCallsPerRun)),
      emitRate: runs > 0 ? sumOf(sides.map(({ emittedCount }) => emittedCount)) / runs : 0,
      costUsd: costs.length < sides.length ? undefined : sumOf(costs),
    };
  };
  const off = of('off');
  const on = of('on');
  return {
    cases: results.length,
    compared: compared.length,
    failedRuns: sumOf(results.map((result) => result.off.failed + result.on.failed)),
    offMeanRepoCalls: off.meanRepoCalls,
    onMeanRepoCalls: on.meanRepoCalls,
    meanRepoCallDelta: on.meanRepoCalls - off.meanRepoCalls,
    offRepoCallsTotal: off.repoCalls,
    onRepoCallsTotal: on.repoCalls,
    offEmitRate: off.emitRate,
    onEmitRate: on.emitRate,
    offCostUsdTotal: off.costUsd,
    onCostUsdTotal: on.costUsd,
  };
}
