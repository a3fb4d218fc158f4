import { listMeetingIdsByPrefix } from '../../data/memory/cardStore.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { localDay } from '../../shared/localTime.ts';
import { compareTexts } from '../../shared/text.ts';
import { type MeetingsDeps, UNKNOWN_DATE } from './archive.ts';
import type { ArchivedAnalysis } from './archivedAnalysis.ts';
import { readMeetingRecords } from './meetingRecords.ts';
import { MOBILE_QA_PREFIX } from './mobileQa.ts';

/** A meeting in the archive. It has an analysis, cards, or both. */
export interface MeetingIndexEntry {
  readonly meetingId: MeetingId;
  /** The calendar's title, or one made from the date. */
  readonly title: string;
  /** The local day, as YYYY-MM-DD. Empty if the time is unknown. */
  readonly date: string;
  /** The newest one. */
  readonly analysis: ArchivedAnalysis | undefined;
  /** The position of that analysis in the log, which changes with each new one. 0 if there is none. */
  readonly analysisSeq: number;
}

/** Returns all past meetings, newest first, with undated ones at the end. */
export async function buildIndex({
  db,
  userId,
  currentMeeting,
}: MeetingsDeps): Promise<MeetingIndexEntry[]> {
  const { analysed, ofSeries } = await readMeetingRecords(db);
  const ids = new Set([
    ...[...analysed.keys()].reverse(),
    ...listMeetingIdsByPrefix(db, userId, ''),
  ]);
  return [...ids]
    .filter((meetingId) => !meetingId.startsWith(MOBILE_QA_PREFIX))
    .filter((meetingId) => meetingId !== currentMeeting || analysed.has(meetingId))
    .map((meetingId) => {
      const latest = analysed.get(meetingId);
      const meeting = ofSeries.get(meetingId);
      const date = dayOf(meeting?.startedAt) || dayOf(latest?.heldAt);
      return {
        meetingId,
        title: meeting?.title || titleByDate(date),
        date,
        analysis: latest?.analysis,
        analysisSeq: latest?.seq ?? 0,
      };
    })
    .toSorted((a, b) => compareTexts(b.date, a.date));
}

export function titleByDate(date: string): string {
  return `Meeting on ${date || UNKNOWN_DATE}`;
}

/** Returns the local day of a stored time, or an empty string if it isn't valid. */
export function dayOf(time: string | null | undefined): string {
  const date = new Date(time ?? Number.NaN);
  return Number.isNaN(date.getTime()) ? '' : localDay(date);
}
