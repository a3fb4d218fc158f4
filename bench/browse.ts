import { benchGuards } from './browse/guards.ts';
import { benchHost } from './browse/host.ts';
import type { Report } from './report.ts';

/** What gets past the guards of the browser agent, and what its way to the browser costs. */
export default async function benchBrowse(report: Report): Promise<void> {
  await benchGuards(report);
  await benchHost(report);
}
