/*
 * Awaits the memory benches one after another, so that none runs while another is being timed; the
 * first one that throws ends the sequence, and the later ones don't run.
 */
import { benchAppend } from './memory/append.ts';
import { benchKills } from './memory/kills.ts';
import { benchMeetings } from './memory/meetings.ts';
import { benchOpen } from './memory/open.ts';
import { benchSearch } from './memory/search.ts';
import { benchSync } from './memory/sync.ts';
import type { Report } from './report.ts';

/** The memory of somebody who has used the program for years. */
export default async function benchMemory(report: Report): Promise<void> {
  await benchOpen(report);
  await benchMeetings(report);
  await benchSearch(report);
  await benchSync(report);
  await benchAppend(report);
  await benchKills(report);
}
