/*
 * Times how long `copy.sync` takes in a large repository after a command has changed one file.
 * Each round appends to that file first, outside the measured time, so that there is something new
 * to hand over.
 */
import { openCopy } from '../../src/agent/codingAgent/copy/runCopy.ts';
import { percentile } from '../../src/shared/figures.ts';
import type { Report } from '../report.ts';
import { makeBenchRepository } from './benchRepository.ts';

const FILES = 30_000;
const TIMES = 7;

/** How long it takes until the engineer has a file that a command has changed. */
export async function benchHandOver(report: Report): Promise<void> {
  const { folder, sandboxExec, dispose } = await makeBenchRepository(FILES);
  const copy = await openCopy({ worktree: folder, sandboxExec });
  const seconds: number[] = [];
  try {
    for (let time = 0; time < TIMES; time += 1) {
      await copy.sandbox.run('echo changed >> notes.txt');
      const startedAt = performance.now();
      await copy.sync();
      seconds.push((performance.now() - startedAt) / 1000);
    }
    // The median, so that a single slow round doesn't shift the result.
    report('handOver.1', percentile(seconds, 0.5), 's');
  } finally {
    // Closed first, because `dispose` deletes the repository that the copy was made from.
    await copy.sandbox.close();
    await dispose();
  }
}
