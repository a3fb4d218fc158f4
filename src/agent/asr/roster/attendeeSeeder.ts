import type { MeetingId } from '../../../shared/ids.ts';
import {
  type CalendarReads,
  isNearlyOver,
  resolveCurrentAttendeeNames,
} from './currentAttendees.ts';

/**
 * Returns the names of a meeting's attendees, according to the calendar. Never rejects. Call it without
 * a meeting when a capture starts: it then reads ahead while the first window is being recorded,
 * because the calendar may take longer than that window can wait.
 */
export type AttendeeSeeder = (meetingId: MeetingId | undefined, nowMs: number) => Promise<string[]>;

const EMPTY_RETRY_INTERVAL_MS = 60_000;
const MAX_RESOLVE_ATTEMPTS = 15;

interface Attempt {
  /** Undefined until a meeting has taken over what was read ahead. */
  meetingId: MeetingId | undefined;
  readonly number: number;
  readonly startedMs: number;
  /** When the first attempt for this meeting started. */
  readonly firstMs: number;
  readonly names: Promise<string[]>;
  /** True if nobody was found; false while the calendar is being read. */
  isEmpty: boolean;
  /** From this time on, the names may be those of the previous meeting. */
  outdatedMs: number;
}

/**
 * Reads the calendar once per meeting, one meeting at a time. If it finds nobody, it tries again
 * periodically, because a capture may start before the meeting is scheduled to. A capture may also
 * start while the previous meeting is still in progress, so the calendar is read once more when that
 * one is over.
 */
export function createAttendeeSeeder(calendar: CalendarReads): AttendeeSeeder {
  const start = (
    meetingId: MeetingId | undefined,
    startedMs: number,
    former?: Attempt,
  ): Attempt => {
    const firstMs = former?.firstMs ?? startedMs;
    const found = resolveCurrentAttendeeNames(calendar, startedMs, (event) => {
      if (isNearlyOver(event, firstMs)) attempt.outdatedMs = Date.parse(event.endAt);
    });
    const attempt: Attempt = {
      meetingId,
      number: (former?.number ?? 0) + 1,
      startedMs,
      firstMs,
      // If no other meeting has started, the previous one goes on.
      names: found.then((names) => (names.length > 0 || !former ? names : former.names)),
      isEmpty: false,
      outdatedMs: Infinity,
    };
    void attempt.names.then((names) => {
      attempt.isEmpty = names.length === 0;
    });
    return attempt;
  };

  let latest: Attempt | undefined;
  return (meetingId, nowMs) => {
    const age = nowMs - (latest?.startedMs ?? 0);
    const isReadAhead = latest?.meetingId === undefined && Math.abs(age) < EMPTY_RETRY_INTERVAL_MS;
    if (!latest || meetingId === undefined || (latest.meetingId !== meetingId && !isReadAhead)) {
      latest = start(meetingId, nowMs);
    } else if (
      nowMs >= latest.outdatedMs ||
      (latest.isEmpty && latest.number < MAX_RESOLVE_ATTEMPTS && age >= EMPTY_RETRY_INTERVAL_MS)
    ) {
      latest = start(meetingId, nowMs, latest);
    }
    latest.meetingId = meetingId;
    return latest.names;
  };
}
