import type { ScheduledMeeting } from '../../../src/agent/briefing/feed.ts';
import { SAMPLE_EVENT } from '../sampleWorld.ts';
import { roughly } from '../times.ts';
import type { CalendarMeeting } from '../transcripts.ts';

const MINUTE_MS = 60_000;

/** How early people may join. If this were longer, the meeting after the next one would count too. */
const EARLY_MS = 15 * 60_000;

/** People also join late. */
const LATE_MS = 5 * 60_000;

/** The series, followed by the start of this occurrence. */
const OCCURRENCE = /^(.+)::\d{4}-\d\d-\d\dT[\d:.]+Z$/;

const startOf = ({ scheduledAt }: ScheduledMeeting): number => Date.parse(scheduledAt);

/** For example "Order service starts in 3 minutes". Undefined if no meeting starts around that time. */
export function startingSoon(
  meetings: readonly ScheduledMeeting[],
  now: number,
): string | undefined {
  const [next] = meetings
    .map((meeting) => ({ title: meeting.title, left: startOf(meeting) - now }))
    .filter(({ left }) => left <= EARLY_MS && left >= -LATE_MS)
    .toSorted((one, other) => Math.abs(one.left) - Math.abs(other.left));
  if (!next) return undefined;
  const { title, left } = next;
  if (Math.abs(left) < MINUTE_MS / 2) return `${title} starts now`;
  return left > 0 ? `${title} starts in ${roughly(left)}` : `${title} began ${roughly(-left)} ago`;
}

/**
 * Returns the meeting that is in progress at the given time, or the one that is about to start. The
 * meetings are sorted by start, and don't include those that are over.
 */
export function currentMeeting(
  meetings: readonly ScheduledMeeting[],
  now: number,
): CalendarMeeting | undefined {
  const found =
    meetings.findLast((each) => startOf(each) <= now) ??
    meetings.find((each) => startOf(each) - now <= EARLY_MS);
  if (!found) return undefined;
  const { id, title, scheduledAt } = found;
  const seriesMasterId = OCCURRENCE.exec(id)?.[1] ?? null;
  // In the stand-in for the calendar, the sample meeting is always in progress. It brings its own event.
  const isSample = title === SAMPLE_EVENT.title && seriesMasterId === SAMPLE_EVENT.seriesMasterId;
  return isSample ? undefined : { title, startedAt: scheduledAt, seriesMasterId };
}
