import { benchChanges } from './coding/changes.ts';
import { benchPage } from './coding/page.ts';
import { benchRun } from './coding/run.ts';
import type { Report } from './report.ts';

/** How much time the coding agent adds to its model and its commands, and its page to each step. */
export default async function benchCoding(report: Report): Promise<void> {
  await benchChanges(report);
  await benchRun(report);
  await benchPage(report);
}
