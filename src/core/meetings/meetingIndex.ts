import { listMeetingIdsByPrefix } from '../../data/memory/cardStore.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { localDay } from '../../shared/localTime.ts';
import { compareTexts } from '../../shared/text.ts';
import { type MeetingsDeps, UNKNOWN_DATE } from './archive.ts';
import type { ArchivedAnalysis } from './archivedAnalysis.ts';
import { readMeetingRecords } from './meetingRecords.ts';
import { MOBILE_QA_PREFIX } from './mobileQa.ts';

/** One meeting of the archive: it has an analysis, or cards, or both. */
export interface MeetingIndexEntry {
  readonly meetingId: MeetingId;
  /** The calendar's, or one made of the date. */
  readonly title: string;
  /** The local day, as YYYY-MM-DD; empty when no time is known. */
  readonly date: string;
  /** The newest one. */
  readonly analysis: ArchivedAnalysis | undefined;
  /** The place of that analysis in the log, which changes with each new one; 0 without one. */
  readonly analysisSeq: number;
}

/** All past meetings, newest first, those without a date last. */
export function buildIndex({ db, userId, underWay }: MeetingsDeps): MeetingIndexEntry[] {
  const { analysed, ofSeries } = readMeetingRecords(db);
  const ids = new Set([
    ...[...analysed.keys()].reverse(),
    ...listMeetingIdsByPrefix(db, userId, ''),
  ]);
  return [...ids]
    .filter((meetingId) => !meetingId.startsWith(MOBILE_QA_PREFIX))
    .filter((meetingId) => meetingId !== underWay || analysed.has(meetingId))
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

/** The local day of a stored time; empty when it can't be read. */
export function dayOf(time: string | null | undefined): string {
  const date = new Date(time ?? Number.NaN);
  return Number.isNaN(date.getTime()) ? '' : localDay(date);
}
