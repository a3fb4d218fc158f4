/*
 * Turns a finished model comparison into console text: a header, the totals and then a row per
 * case. renderGatherAb lists the lines in print order, with `false` in place of a warning that
 * doesn't apply, and caseLine makes the row of one case. Both work only from the report they are
 * given and return strings, so printing is left to the caller.
 */
import type { GatherAbReport, GatherCaseDiff, GatherLegOutcome } from './gatherAb.ts';

/**
 * Formats the report for the console. `isOnlyThinking` means that the sides were meant to differ in
 * nothing but their thinking.
 */
export function renderGatherAb(
  { baselineModel, candidateModel, cases, totals }: GatherAbReport,
  isOnlyThinking: boolean,
): string {
  const { compared, priced, costRatio, onlyBaseline } = totals;
  const { baselineReasoningTokens: first, candidateReasoningTokens: second } = totals;
  // Equal thinking counts are a warning sign only if thinking was the one intended difference.
  // With no compared case the equality would tell nothing, so the mark is left out then.
  const isSame = isOnlyThinking && compared > 0 && first === second;
  const lines = [
    '',
    `══ gather A/B: ${baselineModel} (baseline) vs ${candidateModel} (candidate) ══`,
    `  cases:            ${totals.cases}`,
    compared < totals.cases &&
      `  ❌ failed:        baseline ${totals.baselineFailed}, candidate ${totals.candidateFailed} — what follows is of the ${compared} case(s) that both finished`,
    `  baseline cost:    $${totals.baselineCostUsd.toFixed(6)}`,
    `  candidate cost:   $${totals.candidateCostUsd.toFixed(6)}`,
    priced < compared &&
      `  ⚠️ no price:       for ${compared - priced} case(s), which the costs leave out`,
    costRatio !== undefined &&
      `  cost ratio:       ${costRatio.toFixed(3)}× (candidate/baseline) → ${((1 - costRatio) * 100).toFixed(0)}% cheaper`,
    `  thinking tokens:  baseline ${first} · candidate ${second}${isSame ? '   ⛔ IDENTICAL — the legs did not differ; this run proves nothing' : ''}`,
    `  emitted:          baseline ${totals.baselineEmitted}/${compared}, candidate ${totals.candidateEmitted}/${compared}`,
    `  agreement:        both ${totals.bothEmitted} · only-baseline ${onlyBaseline} · only-candidate ${totals.onlyCandidate} · neither ${totals.neither}`,
    onlyBaseline > 0 &&
      `  ⚠️ RISK:           candidate DROPPED ${onlyBaseline} card(s) the baseline surfaced — inspect these first.`,
    '',
    '  ── per case ──',
    ...cases.map(caseLine),
    '',
    '  Read both cards per case in the artifact JSON for the quality call (card content is NOT in this console line).',
  ];
  // A condition that isn't met leaves `false` in the list. The test is for `false` itself because
  // a filter for truthy values would also drop the empty strings that make the blank lines.
  return lines.filter((line) => line !== false).join('\n');
}

function caseLine(diff: GatherCaseDiff): string {
  const { caseId, emitAgreement, costRatio, baseline, candidate, toolCallDelta } = diff;
  // Gives a list of none or one, so that the spreads below add nothing for a side that finished.
  // An unfinished side without an error code reads `candidate: no reason given`.
  const failure = (name: string, { ok, errorCode = 'no reason given' }: GatherLegOutcome) =>
    ok ? [] : [`${name}: ${errorCode}`];
  const failures = [...failure('baseline', baseline), ...failure('candidate', candidate)];
  return [
    `  ${caseId}: ${emitAgreement}${emitAgreement === 'only-baseline' ? ' ⚠️ DROPPED' : ''}${failures.length > 0 ? ` (${failures.join(', ')})` : ''}`,
    `cost ${costRatio === undefined ? 'n/a' : `${costRatio.toFixed(2)}×`}`,
    `turns ${baseline.numTurns ?? '?'}→${candidate.numTurns ?? '?'}`,
    `tools ${baseline.toolCallCount}→${candidate.toolCallCount} (Δ${toolCallDelta})`,
  ].join(' | ');
}
