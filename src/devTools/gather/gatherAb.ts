import type { ProjectIdentity } from '../../data/prompts/projectIdentityBlock.ts';
import type { LlmErrorCode } from '../../shared/llmErrors.ts';
import type { MemorySnapshot } from '../sources/memoryCopy.ts';
import type { GatherCase } from './gatherCases.ts';
import { type GatherOutcome, type GatherPorts, runForcedGather } from './gatherRun.ts';

export const DEFAULT_BASELINE_GATHER_MODEL = 'gemini-3.5-flash';
export const DEFAULT_CANDIDATE_GATHER_MODEL = 'gemini-3-flash-preview';

/** One side of the comparison. Fields that it leaves out are the same on both sides. */
interface GatherAbLeg {
  readonly model: string;
  readonly gatherSystemPrompt?: string | undefined;
  /** Null runs without one. If undefined, the case's own is used. */
  readonly projectIdentity?: ProjectIdentity | null | undefined;
  /** "default" leaves it to the model. If undefined, the environment decides. */
  readonly thinkingBudget?: number | 'default' | undefined;
}

export interface GatherAbDeps extends Omit<
  GatherPorts,
  'engine' | 'gatherSystemPrompt' | 'warmCache'
> {
  readonly googleApiKey: string;
  readonly baseline: GatherAbLeg;
  readonly candidate: GatherAbLeg;
  /** Each run gets its own copy, so that nothing from one side reaches the other. */
  readonly archive?: MemorySnapshot | undefined;
  /** Called after each case with the results so far. */
  readonly onCase?: ((report: GatherAbReport) => Promise<void>) | undefined;
}

export interface GatherLegOutcome extends GatherOutcome {
  readonly model: string;
  readonly cardEmitted: boolean;
  readonly toolCallCount: number;
}

export interface GatherCaseDiff {
  readonly caseId: string;
  readonly baseline: GatherLegOutcome;
  readonly candidate: GatherLegOutcome;
  /** The candidate's cost divided by the baseline's, if both are known. */
  readonly costRatio?: number | undefined;
  /** "failed" if either side didn't finish. No card counts as dropped then. */
  readonly emitAgreement: 'both' | 'only-baseline' | 'only-candidate' | 'neither' | 'failed';
  readonly toolCallDelta: number;
}

/** Totals of the cases that both sides finished. Other cases are only counted. */
export interface GatherAbTotals {
  readonly cases: number;
  readonly compared: number;
  readonly baselineFailed: number;
  readonly candidateFailed: number;
  /** Cases whose cost is known on both sides. The cost totals and their ratio only cover these. */
  readonly priced: number;
  readonly baselineCostUsd: number;
  readonly candidateCostUsd: number;
  readonly costRatio?: number | undefined;
  readonly baselineEmitted: number;
  readonly candidateEmitted: number;
  readonly bothEmitted: number;
  readonly onlyBaseline: number;
  readonly onlyCandidate: number;
  readonly neither: number;
  readonly baselineReasoningTokens: number;
  readonly candidateReasoningTokens: number;
}

export interface GatherAbReport {
  readonly baselineModel: string;
  readonly candidateModel: string;
  readonly cases: readonly GatherCaseDiff[];
  readonly totals: GatherAbTotals;
}

/**
 * Failures that would also hit the next case: a mistyped model, a rejected key, an account without
 * credit.
 */
const LASTING_FAILURES: ReadonlySet<string> = new Set<LlmErrorCode>(['MODEL', 'AUTH', 'CREDITS']);

/**
 * Runs one gather at a time, because they share the key's rate limit and an environment variable. Stops
 * early if a side can't continue.
 */
export async function runGatherAb(
  cases: readonly GatherCase[],
  deps: GatherAbDeps,
): Promise<GatherAbReport> {
  const { baseline, candidate, onCase } = deps;
  const diffs: GatherCaseDiff[] = [];
  const report = (): GatherAbReport => ({
    baselineModel: baseline.model,
    candidateModel: candidate.model,
    cases: diffs,
    totals: totalsOf(diffs),
  });
  for (const one of cases) {
    const first = await runLeg(one, baseline, deps);
    const second = await runLeg(one, candidate, deps);
    diffs.push(compare(one.id, first, second));
    await onCase?.(report());
    // Going on would only cost money for the other side.
    if ([first, second].some(({ errorCode }) => errorCode && LASTING_FAILURES.has(errorCode)))
      break;
  }
  return report();
}

async function runLeg(
  { input, ...more }: GatherCase,
  leg: GatherAbLeg,
  { googleApiKey, archive, sources, maxTurns, runGather }: GatherAbDeps,
): Promise<GatherLegOutcome> {
  const { model, gatherSystemPrompt, projectIdentity, thinkingBudget } = leg;
  const own = projectIdentity === undefined ? input : { ...input, projectIdentity };
  const run = (meetings = sources?.meetings) =>
    runForcedGather(
      { ...more, input: own },
      {
        engine: { provider: 'google', model, apiKey: googleApiKey },
        sources: { ...sources, meetings },
        gatherSystemPrompt,
        maxTurns,
        runGather,
      },
    );
  const outcome = await withThinkingBudget(thinkingBudget, () =>
    archive ? archive.withCopy(run) : run(),
  );
  return {
    model,
    cardEmitted: outcome.card !== null,
    toolCallCount: outcome.toolNames.length,
    ...outcome,
  };
}

const THINKING_VARIABLE = 'KELVO_GATHER_THINKING_BUDGET';

/**
 * Sets the thinking budget for one run. It is an environment variable that the run reads when it
 * starts, so it applies to the whole process.
 */
export async function withThinkingBudget<Result>(
  budget: GatherAbLeg['thinkingBudget'],
  run: () => Promise<Result>,
): Promise<Result> {
  if (budget === undefined) return await run();
  const before = process.env[THINKING_VARIABLE];
  process.env[THINKING_VARIABLE] = String(budget);
  try {
    return await run();
  } finally {
    if (before === undefined) delete process.env[THINKING_VARIABLE];
    else process.env[THINKING_VARIABLE] = before;
  }
}

function compare(
  caseId: string,
  baseline: GatherLegOutcome,
  candidate: GatherLegOutcome,
): GatherCaseDiff {
  return {
    caseId,
    baseline,
    candidate,
    costRatio: ratio(candidate.estimatedCostUsd, baseline.estimatedCostUsd),
    emitAgreement: agreementOf(baseline, candidate),
    toolCallDelta: candidate.toolCallCount - baseline.toolCallCount,
  };
}

function agreementOf(
  baseline: GatherLegOutcome,
  candidate: GatherLegOutcome,
): GatherCaseDiff['emitAgreement'] {
  if (!baseline.ok || !candidate.ok) return 'failed';
  if (baseline.cardEmitted) return candidate.cardEmitted ? 'both' : 'only-baseline';
  return candidate.cardEmitted ? 'only-candidate' : 'neither';
}

function ratio(of: number | undefined, over: number | undefined): number | undefined {
  return of !== undefined && over !== undefined && over > 0 ? of / over : undefined;
}

function totalsOf(diffs: readonly GatherCaseDiff[]): GatherAbTotals {
  const compared = diffs.filter(({ emitAgreement }) => emitAgreement !== 'failed');
  const priced = compared.filter(
    ({ baseline, candidate }) =>
      baseline.estimatedCostUsd !== undefined && candidate.estimatedCostUsd !== undefined,
  );
  const sum = (
    of: readonly GatherCaseDiff[],
    side: 'baseline' | 'candidate',
    figure: 'estimatedCostUsd' | 'reasoningTokens',
  ) => of.reduce((total, diff) => total + (diff[side][figure] ?? 0), 0);
  const agreeing = (agreement: GatherCaseDiff['emitAgreement']) =>
    diffs.filter(({ emitAgreement }) => emitAgreement === agreement).length;
  const both = agreeing('both');
  const onlyBaseline = agreeing('only-baseline');
  const onlyCandidate = agreeing('only-candidate');
  const baselineCostUsd = sum(priced, 'baseline', 'estimatedCostUsd');
  const candidateCostUsd = sum(priced, 'candidate', 'estimatedCostUsd');
  return {
    cases: diffs.length,
    compared: compared.length,
    baselineFailed: diffs.filter(({ baseline }) => !baseline.ok).length,
    candidateFailed: diffs.filter(({ candidate }) => !candidate.ok).length,
    priced: priced.length,
    baselineCostUsd,
    candidateCostUsd,
    costRatio: ratio(candidateCostUsd, baselineCostUsd),
    baselineEmitted: both + onlyBaseline,
    candidateEmitted: both + onlyCandidate,
    bothEmitted: both,
    onlyBaseline,
    onlyCandidate,
    neither: agreeing('neither'),
    baselineReasoningTokens: sum(compared, 'baseline', 'reasoningTokens'),
    candidateReasoningTokens: sum(compared, 'candidate', 'reasoningTokens'),
  };
}
