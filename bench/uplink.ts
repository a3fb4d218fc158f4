import type { Report } from './report.ts';
import { benchKills } from './uplink/kills.ts';
import { benchPassBlock } from './uplink/passBlock.ts';
import { benchRecorderHour } from './uplink/recorderHour.ts';

/**
 * How much time and memory telemetry and recordings take, and whether events survive if the program is
 * killed.
 */
export default async function benchUplink(report: Report): Promise<void> {
  await benchPassBlock(report);
  await benchKills(report);
  await benchRecorderHour(report);
}
