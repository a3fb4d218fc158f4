import { benchControls } from './browse/controls.ts';
import { benchGuards } from './browse/guards.ts';
import { benchHost } from './browse/host.ts';
import type { Report } from './report.ts';

/** What the browser agent's guards let through, and how much time the connection to the browser takes. */
export default async function benchBrowse(report: Report): Promise<void> {
  await benchControls(report);
  await benchGuards(report);
  await benchHost(report);
}
