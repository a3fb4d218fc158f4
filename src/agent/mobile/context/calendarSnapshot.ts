import type { CalendarReader } from '../../../core/tools/calendarTool.ts';
import { shapeUpcomingMeetings } from '../../../data/outlookBridge/shaping.ts';
import { startRepeating } from '../../../shared/startRepeating.ts';

/** The coming week as it was when the calendar could last be read. */
export interface CalendarSnapshot {
  /** An `UpcomingMeetingsPayload`. */
  readonly json: string;
  /** ISO 8601. */
  readonly warmedAt: string;
}

/** Reads the calendar ahead of the questions, whose askers wait. It is the machine's, not a user's. */
export interface CalendarWarmer {
  /**
   * None until the calendar was read once; a later failure leaves what was read. After the computer's sleep
   * it is read anew first: the last one may be of another day.
   */
  read(): Promise<CalendarSnapshot | undefined>;
  /** Says whether the calendar could be read. */
  warm(): Promise<boolean>;
  /** Warms now and from then on; gives its stop. */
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
