import { benchKills } from './memory/kills.ts';
import { benchOpen } from './memory/open.ts';
import { benchSync } from './memory/sync.ts';
import type { Report } from './report.ts';

/** The memory of a long-time user. */
export default async function benchMemory(report: Report): Promise<void> {
  await benchOpen(report);
  await benchSync(report);
  await benchKills(report);
}
