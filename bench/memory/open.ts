/*
 * Opens the filled database fifteen times and reports the median; filling it and closing each
 * connection happen outside the measured time.
 */
import { openDatabase } from '../../src/data/memory/database.ts';
import { percentile } from '../../src/shared/figures.ts';
import type { Report } from '../report.ts';
import { filledPartition } from './partition.ts';

export async function benchOpen(report: Report): Promise<void> {
  const path = await filledPartition();
  const times = Array.from({ length: 15 }, () => {
    const start = performance.now();
    const db = openDatabase(path);
    const took = performance.now() - start;
    db.close();
    return took;
  });
  report('open', percentile(times, 0.5), 'ms');
}
