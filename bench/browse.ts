import { benchGuards } from './browse/guards.ts';
import { benchHost } from './browse/host.ts';
import type { Report } from './report.ts';

/** What gets past the browser agent's guards, and how much time the connection to the browser takes. */
export default async function benchBrowse(report: Report): Promise<void> {
  await benchGuards(report);
  await benchHost(report);
}
