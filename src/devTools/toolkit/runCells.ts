import { appendJsonLine } from '../../shared/jsonFile.ts';
import type { Budget } from './budget.ts';

/** The result of one run, with a line for the results file and one for the console. */
interface CellResult {
  readonly ok: boolean;
  readonly line: object;
  readonly consoleLine: string;
}

/**
 * Runs a bench's questions one after another, each in all its arms and repetitions, until the money is
 * spent. Each result is on disk before the next run starts. Returns whether everything was run.
 */
export async function runCells<Cell>(
  cells: readonly Cell[],
  run: (cell: Cell) => Promise<CellResult>,
  { prefix, budget, results }: { prefix: string; budget: Budget; results: string },
): Promise<boolean> {
  if (cells.length === 0) throw new Error('nothing is selected, so nothing was run');
  const total = () => `$${budget.spentUsd().toFixed(4)}`;
  let runs = 0;
  let finished = 0;
  for (const cell of cells) {
    if (budget.isSpent()) {
      console.log(`[${prefix}] BUDGET STOP at ${total()}`);
      break;
    }
    const { ok, line, consoleLine } = await run(cell);
    runs += 1;
    if (ok) finished += 1;
    await appendJsonLine(results, line);
    console.log(`[${prefix}] ${consoleLine} total=${total()}`);
  }
  const areAllRun = runs === cells.length;
  if (areAllRun) console.log(`[${prefix}] DONE total=${total()}`);
  if (runs > 0 && finished === 0) throw new Error('every run failed: there is nothing to compare');
  return areAllRun;
}
