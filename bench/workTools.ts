import type { Report } from './report.ts';
import { benchArchive } from './workTools/archive.ts';
import { benchCalendar } from './workTools/calendar.ts';
import { benchGrep } from './workTools/grep.ts';

/** What agents look things up in: repositories, the archive of meetings, the calendar. */
export default async function benchWorkTools(report: Report): Promise<void> {
  await benchGrep(report);
  await benchArchive(report);
  await benchCalendar(report);
}
