import type { CalendarReader } from '../../../core/tools/calendarTool.ts';
import { shapeUpcomingMeetings } from '../../../data/outlookBridge/shaping.ts';
import { startRepeating } from '../../../shared/startRepeating.ts';

/** The coming week, as of the last time the calendar could be read. */
export interface CalendarSnapshot {
  /** An `UpcomingMeetingsPayload`. */
  readonly json: string;
  /** ISO 8601. */
  readonly warmedAt: string;
}

/**
 * Reads the calendar in advance, because people are waiting when they ask. The calendar belongs to the
 * machine, not to a user.
 */
export interface CalendarWarmer {
  /**
   * Resolves to undefined until the calendar has been read once; later failures keep the last result.
   * After the computer has slept, the calendar is read again first, because the last result may be from
   * another day.
   */
  read(): Promise<CalendarSnapshot | undefined>;
  /** Returns whether the calendar could be read. */
  warm(): Promise<boolean>;
  /** Warms immediately, then at regular intervals. Returns a function that stops it. */
  start(): () => void;
}

const WARM_INTERVAL_MS = 10 * 60_000;
/** Today and the next seven. */
const DAYS = 8;
const MAX_EVENTS = 50;

export function createCalendarWarmer(
  calendar: CalendarReader,
  now: () => Date = () => new Date(),
): CalendarWarmer {
  let snapshot: CalendarSnapshot | undefined;
  let triedAt: Date | undefined;
  async function warm(): Promise<boolean> {
    const warmedAt = (triedAt = now());
    try {
      const events = await calendar.listRange(0, DAYS);
      const json = JSON.stringify(shapeUpcomingMeetings(events, warmedAt, MAX_EVENTS));
      snapshot = { json, warmedAt: warmedAt.toISOString() };
      return true;
    } catch {
      return false;
    }
  }
  return {
    async read() {
      if (triedAt && now().getTime() - triedAt.getTime() > 2 * WARM_INTERVAL_MS) await warm();
      return snapshot;
    },
    warm,
    start: () => startRepeating(warm, WARM_INTERVAL_MS),
  };
}
