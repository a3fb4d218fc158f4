/*
 * Times how long it takes to parse the text of many recurring series and expand them into seven
 * days. The text is built once, outside the measured time.
 */
import {
  expandRecurrenceRule,
  parseMastersOutput,
} from '../../src/data/outlookBridge/recurrence.ts';
import { RECORD_SEP, UNIT_SEP } from '../../src/data/outlookBridge/scripts.ts';
import { percentile } from '../../src/shared/figures.ts';
import { localMidnight } from '../../src/shared/localTime.ts';
import type { Report } from '../report.ts';
import { timed } from '../shared/timed.ts';

const SERIES = 300;
const RUNS = 50;

/** The coming week of daily series that started ten years ago. */
export async function benchCalendar(report: Report): Promise<void> {
  const now = new Date();
  // Months count from 0 in a Date but from 1 here, hence the addition.
  const began = [now.getFullYear() - 10, now.getMonth() + 1, 1];
  const rule = ['daily', 1, ...began, ...Array<number>(10).fill(0), 'none', 0, 0, 0, 0];
  const output = Array.from(
    { length: SERIES },
    (_, n) => [n, 'Stand-up', 0, 9, 30, 15, ...rule, 'text'].join(UNIT_SEP) + RECORD_SEP,
  ).join('');
  const [start, end] = [localMidnight(now), localMidnight(now, 7)];
  const times = Array.from({ length: RUNS }, () =>
    timed(() => {
      const masters = parseMastersOutput(output);
      const found = masters.flatMap((master) => expandRecurrenceRule(master, start, end));
      // A daily series occurs once on each of the seven days, so 300 series must give 2,100. Any
      // other count stops the benchmark instead of timing a wrong result.
      if (found.length !== SERIES * 7) throw new Error(`${found.length} occurrences were found`);
    }),
  );
  report('calendar.expand', percentile(times, 0.95), 'ms');
}
