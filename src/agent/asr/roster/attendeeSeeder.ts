import type { MeetingId } from '../../../shared/ids.ts';
import { type CalendarReads, resolveCurrentAttendeeNames } from './currentAttendees.ts';

/**
 * The names of a meeting's attendees, as the calendar knows them. Never rejects. Without a meeting it
 * reads ahead as a capture begins, for the time of its first window: the calendar may take longer than
 * that window can wait.
 */
export type AttendeeSeeder = (meetingId: MeetingId | undefined, nowMs: number) => Promise<string[]>;

const EMPTY_RETRY_INTERVAL_MS = 60_000;
const MAX_RESOLVE_ATTEMPTS = 15;

/** Whoever begins to listen so shortly before a meeting ends hears the one that follows. */
const NEARLY_OVER_MS = 5 * 60_000;

interface Attempt {
  /** None as long as no meeting has taken over what was read ahead. */
  meetingId: MeetingId | undefined;
  readonly number: number;
  readonly startedMs: number;
  /** When the first attempt for the meeting started. */
  readonly firstMs: number;
  readonly names: Promise<string[]>;
  /** Nobody was found; false while the calendar is being read. */
  isEmpty: boolean;
  /** When the names may be those of the meeting before. */
  outdatedMs: number;
}

/**
 * Reads the calendar once for each meeting, one meeting at a time. When it named nobody, it is asked
 * again now and then: a capture may begin before the meeting's hour. It may also begin while the meeting
 * before is still on, and the calendar is asked once more when that one has ended.
 */
export function createAttendeeSeeder(calendar: CalendarReads): AttendeeSeeder {
  const start = (
    meetingId: MeetingId | undefined,
    startedMs: number,
    former?: Attempt,
  ): Attempt => {
    const firstMs = former?.firstMs ?? startedMs;
    const found = resolveCurrentAttendeeNames(calendar, startedMs, ({ endAt }) => {
      const endMs = Date.parse(endAt);
      if (endMs - firstMs <= NEARLY_OVER_MS) attempt.outdatedMs = endMs;
    });
    const attempt: Attempt = {
      meetingId,
      number: (former?.number ?? 0) + 1,
      startedMs,
      firstMs,
      // Without another one, the meeting before goes on.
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
