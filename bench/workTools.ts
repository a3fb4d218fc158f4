import type { Report } from './report.ts';
import { benchArchive } from './workTools/archive.ts';
import { benchCalendar } from './workTools/calendar.ts';
import { benchGrep } from './workTools/grep.ts';

/** Where agents look things up: repositories, the archive of meetings, and the calendar. */
export default async function benchWorkTools(report: Report): Promise<void> {
  await benchGrep(report);
  await benchArchive(report);
  await benchCalendar(report);
}
