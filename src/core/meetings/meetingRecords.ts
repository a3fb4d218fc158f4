import { ANALYSIS_RECORD_TYPE } from '../../data/memory/analysisStore.ts';
import type { MemoryDb } from '../../data/memory/database.ts';
import { putLast, readNewRecords } from '../../data/memory/newRecords.ts';
import { SERIES_RECORD_TYPE } from '../../data/memory/seriesStore.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { asRecord, isRecord, meetingIdOf, textField } from '../../shared/input.ts';
import { type ArchivedAnalysis, readAnalysis } from './archivedAnalysis.ts';
import { firstHeardAt } from './utterances.ts';

/** The newest analysis of a meeting. */
interface AnalysedMeeting {
  readonly analysis: ArchivedAnalysis;
  readonly createdAt: string;
  /** When its first words were heard. It may have been written up days later. */
  readonly heldAt: string;
  readonly seq: number;
}

/** What the calendar knew about a meeting that belongs to a series. */
interface SeriesMeeting {
  readonly title: string;
  readonly startedAt: string;
}

/** Each map is sorted by the last record of its meetings. */
interface MeetingRecords {
  readonly analysed: ReadonlyMap<MeetingId, AnalysedMeeting>;
  readonly ofSeries: ReadonlyMap<MeetingId, SeriesMeeting>;
}

interface Kept {
  readonly analysed: Map<MeetingId, AnalysedMeeting>;
  readonly ofSeries: Map<MeetingId, SeriesMeeting>;
  /** The last record of each type that has been read. */
  readonly readUpTo: Map<string, number>;
}

/**
 * What has been read from each memory. Records are only ever added, so each call reads only the new
 * ones. A connection belongs to one user, so nobody gets somebody else's.
 */
const memories = new WeakMap<MemoryDb, Kept>();

/** Skips records that can't be read; an earlier one of the same meeting then stays valid. */
export async function readMeetingRecords(db: MemoryDb): Promise<MeetingRecords> {
  let kept = memories.get(db);
  if (!kept)
    memories.set(db, (kept = { analysed: new Map(), ofSeries: new Map(), readUpTo: new Map() }));
  const { analysed, ofSeries, readUpTo } = kept;
  await readNewRecords(db, ANALYSIS_RECORD_TYPE, readUpTo, ({ seq, payload, createdAt }) => {
    const meetingId = meetingIdOf(payload);
    const { analysis } = asRecord(payload);
    if (meetingId === undefined || !isRecord(analysis)) return;
    const heldAt = firstHeardAt(db, meetingId) ?? createdAt;
    putLast(analysed, meetingId, { analysis: readAnalysis(analysis), createdAt, heldAt, seq });
  });
  await readNewRecords(db, SERIES_RECORD_TYPE, readUpTo, ({ payload, createdAt }) => {
    const meetingId = meetingIdOf(payload);
    const title = textField(payload, 'title');
    if (meetingId === undefined || title === undefined) return;
    const startedAt = textField(payload, 'startedAt') ?? createdAt;
    putLast(ofSeries, meetingId, { title, startedAt });
  });
  return kept;
}
