import type { Report } from './report.ts';
import { benchKills } from './settings/kills.ts';
import { benchScreenRead } from './settings/screenRead.ts';

/** How long one look at the screen takes, and whether settings survive if their process is killed. */
export default async function benchSettings(report: Report): Promise<void> {
  await benchScreenRead(report);
  await benchKills(report);
}
