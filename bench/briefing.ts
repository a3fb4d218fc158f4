import { benchDay } from './briefing/day.ts';
import { benchPriorInstances } from './briefing/prior.ts';
import type { Report } from './report.ts';

/** The day's briefings. */
export default async function benchBriefing(report: Report): Promise<void> {
  // The benchmarks run one after the other, so neither is measured under the other's load.
  await benchDay(report);
  await benchPriorInstances(report);
}
