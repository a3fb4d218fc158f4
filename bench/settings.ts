import type { Report } from './report.ts';
import { benchKills } from './settings/kills.ts';
import { benchScreenRead } from './settings/screenRead.ts';

/** What a look at the screen takes, and whether settings survive the end of their process. */
export default async function benchSettings(report: Report): Promise<void> {
  await benchScreenRead(report);
  await benchKills(report);
}
