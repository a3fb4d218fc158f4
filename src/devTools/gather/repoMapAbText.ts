/*
 * Turns the report of the map comparison into console text: the totals first, then two lines per
 * case. renderRepoMapAb puts the lines in order and leaves the case lines to caseLines; small
 * helpers format money, shares and signed differences. Nothing is measured here, so figures that
 * are undefined in the report are put into words instead of numbers.
 */
import type { RepoMapAbReport, RepoMapCaseResult } from './repoMapAb.ts';

/** Formats the report for the console. */
export function renderRepoMapAb(
  { model, repeats, cases, totals }: RepoMapAbReport,
  headChars: number,
): string {
  // The line on the reduction is shown only if `off` is above 0, since it divides by it. With 4
  // calls off and 1 on, it reads 1 - 1 / 4 = 75% fewer.
  const { offMeanRepoCalls: off, onMeanRepoCalls: on } = totals;
  const percent = (share: number) => `${Math.round(share * 100)}%`;
  const lines = [
    '',
    `══ tier-1 map A/B (map OFF vs ON) · model ${model} · ${repeats}×/cell ══`,
    `  cases:            ${totals.cases} (× ${repeats} repeats = ${totals.cases * repeats} runs/condition)`,
    totals.failedRuns > 0 &&
      `  ❌ failed:        ${totals.failedRuns} run(s), left out — what follows is of the ${totals.compared} case(s) with runs in both conditions`,
    `  head size:        ${headChars} chars (~${Math.round(headChars / 4)} tok)`,
    `  MEAN REPO CALLS:  off ${off.toFixed(2)} → on ${on.toFixed(2)}  (Δ ${signed(totals.meanRepoCallDelta, 2)}/case)`,
    off > 0 && `  reduction:        ${percent(1 - on / off)} fewer repo calls with the map`,
    `  total repo calls: off ${totals.offRepoCallsTotal} → on ${totals.onRepoCallsTotal}`,
    `  emit rate:        off ${percent(totals.offEmitRate)} → on ${percent(totals.onEmitRate)} (decisiveness must hold)`,
    `  gather cost:      off ${dollars(totals.offCostUsdTotal)} → on ${dollars(totals.onCostUsdTotal)}`,
    '',
    '  ── per case (mean repo calls off→on; raw runs) ──',
    ...cases.map(caseLines),
  ];
  // Removes the lines whose condition wasn't met, but keeps the empty strings, which are the blank
  // lines.
  return lines.filter((line) => line !== false).join('\n');
}

function dollars(cost: number | undefined): string {
  return cost === undefined ? '? (the model has no price)' : `$${cost.toFixed(6)}`;
}

/**
 * toFixed writes a minus itself, so only the plus has to be added: 1.5 becomes `+1.50` with two
 * digits, and 0 becomes `+0.00`.
 */
function signed(value: number, digits: number): string {
  return `${value < 0 ? '' : '+'}${value.toFixed(digits)}`;
}

/**
 * An undefined delta means that a condition has no finished run. The means would be misleading
 * then, so `FAILED` takes their place, while the raw runs and tools of both sides are still
 * printed.
 */
function caseLines({ caseId, off, on, meanRepoCallDelta: delta }: RepoMapCaseResult): string {
  const means =
    delta === undefined
      ? 'FAILED'
      : `${off.meanRepoCalls.toFixed(1)}→${on.meanRepoCalls.toFixed(1)} (Δ${signed(delta, 1)})`;
  return [
    `  ${caseId}: ${means} | off[${off.repoCallsPerRun.join(',')}] on[${on.repoCallsPerRun.join(',')}] | emit ${off.emittedCount}/${off.runs}→${on.emittedCount}/${on.runs}`,
    `      off tools ${JSON.stringify(off.breakdownTotals)} | on tools ${JSON.stringify(on.breakdownTotals)}`,
  ].join('\n');
}
