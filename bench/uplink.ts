import type { Report } from './report.ts';
import { benchKills } from './uplink/kills.ts';
import { benchPassBlock } from './uplink/passBlock.ts';
import { benchRecorderHour } from './uplink/recorderHour.ts';

/** What telemetry and recordings take of the program, and whether events survive the end of it. */
export default async function benchUplink(report: Report): Promise<void> {
  await benchPassBlock(report);
  await benchKills(report);
  await benchRecorderHour(report);
}
