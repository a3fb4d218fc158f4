/*
 * Lays finished ticket results out as a plain-text table: one padded row each, ending in a status,
 * with the summed cost below.
 */
import type { TicketResult } from './codingAgentEval.ts';

const HEAD =
  'ticket  tests  facts  asked  lookups  pre-ask  commits  diffs  calls  cost     status';
/**
 * Each width plus the joining space equals a column of HEAD, such as 7 + 1 for "ticket  ", so
 * change both together.
 */
const WIDTHS = [7, 6, 6, 6, 8, 8, 8, 6, 6, 8];

export function formatTable(results: readonly TicketResult[]): string {
  const rows = results.map((result) => {
    const cells = [
      result.key,
      result.testsPass ? 'pass' : 'FAIL',
      result.factsPass ? 'yes' : 'NO',
      result.questions.length,
      result.lookups.length,
      result.lookupsBeforeFirstQuestion ?? '-',
      result.commits,
      result.diffBlocks,
      result.modelCalls,
      `$${result.costUsd.toFixed(3)}`,
    ];
    const padded = cells.map((cell, column) => String(cell).padEnd(WIDTHS[column] ?? 0));
    return [...padded, statusOf(result)].join(' ');
  });
  const totalUsd = results.reduce((sum, { costUsd }) => sum + costUsd, 0);
  return [HEAD, ...rows, `total $${totalUsd.toFixed(3)}`].join('\n');
}

/**
 * The cap is tested first because a capped run also carries an error text and would otherwise show
 * as "error".
 */
function statusOf({ capHit, error }: TicketResult): string {
  if (capHit) return `cap:${capHit}`;
  return error === undefined ? 'ok' : 'error';
}
