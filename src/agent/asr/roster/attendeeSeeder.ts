import type { MeetingId } from '../../../shared/ids.ts';
import { type CalendarReads, resolveCurrentAttendeeNames } from './currentAttendees.ts';

/**
 * The names of a meeting's attendees, as the calendar knows them. Never rejects. Without a meeting it
 * reads ahead as a capture begins: the calendar may take longer than the first window can wait.
 */
export type AttendeeSeeder = (meetingId: MeetingId | undefined, nowMs: number) => Promise<string[]>;

const EMPTY_RETRY_INTERVAL_MS = 60_000;
const MAX_RESOLVE_ATTEMPTS = 15;

interface Attempt {
  /** None as long as no meeting has taken over what was read ahead. */
  meetingId: MeetingId | undefined;
  readonly number: number;
  readonly startedMs: number;
  readonly names: Promise<string[]>;
  /** Nobody was found; false while the calendar is being read. */
  isEmpty: boolean;
}

/**
 * Reads the calendar once for each meeting, one meeting at a time. When it named nobody, it is asked
 * again now and then: a capture may begin before the meeting's hour.
 */
export function createAttendeeSeeder(calendar: CalendarReads): AttendeeSeeder {
  const start = (meetingId: MeetingId | undefined, startedMs: number, number: number): Attempt => {
    const names = resolveCurrentAttendeeNames(calendar, startedMs);
    const attempt: Attempt = { meetingId, number, startedMs, names, isEmpty: false };
    void names.then((found) => {
      attempt.isEmpty = found.length === 0;
    });
    return attempt;
  };

  let latest: Attempt | undefined;
  return (meetingId, nowMs) => {
    const age = nowMs - (latest?.startedMs ?? 0);
    const isReadAhead = latest?.meetingId === undefined && age < EMPTY_RETRY_INTERVAL_MS;
    if (!latest || meetingId === undefined || (latest.meetingId !== meetingId && !isReadAhead)) {
      latest = start(meetingId, nowMs, 1);
    } else if (
      latest.isEmpty &&
      latest.number < MAX_RESOLVE_ATTEMPTS &&
      age >= EMPTY_RETRY_INTERVAL_MS
    ) {
      latest = start(meetingId, nowMs, latest.number + 1);
    }
    latest.meetingId = meetingId;
    return latest.names;
  };
}
