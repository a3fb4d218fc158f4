import { appendFile, mkdir } from 'node:fs/promises';
import { join } from 'node:path';

import type { Budget } from '../../bakeoff/budget.ts';

/** What became of one run: a line for the results, and what the console is told of it. */
export interface CellResult {
  readonly ok: boolean;
  readonly line: object;
  readonly told: string;
}

/**
 * Runs a bench's questions, each in all its arms and repetitions, one after the other, until its money is
 * spent. What is paid for is on the disk after each.
 */
export async function runCells<Cell>(
  cells: Iterable<Cell>,
  run: (cell: Cell) => Promise<CellResult>,
  { prefix, budget, outDir }: { prefix: string; budget: Budget; outDir: string },
): Promise<void> {
  await mkdir(outDir, { recursive: true });
  const total = () => `$${budget.spentUsd().toFixed(4)}`;
  let runs = 0;
  let finished = 0;
  for (const cell of cells) {
    if (budget.isSpent()) {
      console.log(`[${prefix}] BUDGET STOP at ${total()}`);
      break;
    }
    const { ok, line, told } = await run(cell);
    runs += 1;
    if (ok) finished += 1;
    // It may hold the words of a meeting.
    await appendFile(join(outDir, 'results.jsonl'), `${JSON.stringify(line)}\n`, { mode: 0o600 });
    console.log(`[${prefix}] ${told} total=${total()}`);
  }
  if (!budget.isSpent()) console.log(`[${prefix}] DONE total=${total()}`);
  if (runs > 0 && finished === 0) throw new Error('every run failed: there is nothing to compare');
}
