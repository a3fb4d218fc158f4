import type { BriefingFeedItem } from '../../../../src/agent/briefing/feed.ts';
import type { CalendarMeeting } from '../transcripts.ts';

/** People join early, but not for the meeting after the next one. */
const EARLY_MS = 15 * 60_000;

/** The series, then when this one of it begins. */
const OCCURRENCE = /^(.+)::\d{4}-\d\d-\d\dT[\d:.]+Z$/;

/**
 * The meeting that is on at the given time, or else about to begin. Those that are over aren't among the
 * day's meetings, which are in the order of their start.
 */
export function currentMeeting(
  meetings: readonly BriefingFeedItem[],
  now: number,
): CalendarMeeting | undefined {
  const startOf = ({ scheduledAt }: BriefingFeedItem): number => Date.parse(scheduledAt);
  const found =
    meetings.findLast((each) => startOf(each) <= now) ??
    meetings.find((each) => startOf(each) - now <= EARLY_MS);
  if (!found) return undefined;
  const { id, title, scheduledAt } = found;
  return { title, startedAt: scheduledAt, seriesMasterId: OCCURRENCE.exec(id)?.[1] ?? null };
}
