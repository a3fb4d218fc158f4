import type { MeetingId, UserId } from '../../shared/ids.ts';
import {
  asRecord,
  isRecord,
  meetingIdOf,
  textField,
  type UnknownRecord,
} from '../../shared/input.ts';
import { inTransaction, prepared } from '../../shared/sqlite.ts';
import { cutText } from '../../shared/text.ts';
import type { MemoryDb } from './database.ts';
import type { LocalStore } from './localStore.ts';
import { type MeetingAnalysis, normalizeTextItem, type TextItem } from './meetingAnalysis.ts';
import { putLast, readNewRecords } from './newRecords.ts';
import { payloadMember } from './schema.ts';

/** The newest analysis of one meeting. */
export interface StoredMeetingAnalysis {
  readonly meetingId: MeetingId;
  readonly analysis: MeetingAnalysis;
  /** When this analysis was stored. */
  readonly createdAt: string;
}

/** One meeting in a list, with counts instead of the analysis's lists. */
export interface MeetingListRow {
  readonly meetingId: MeetingId;
  readonly shortSummary: string;
  readonly decisions: number;
  readonly actions: number;
  readonly topics: number;
  readonly openQuestions: number;
  readonly createdAt: string;
}

interface AnalysisRow {
  payload: string;
  createdAt: string;
}

export const ANALYSIS_RECORD_TYPE = 'meeting_analysis';
const SHORT_SUMMARY_MAX_CHARS = 140;

/**
 * Adds an analysis; the newest one of a meeting counts. Stores nothing for a blank meeting id. With
 * `madeFrom`, it counts as unlearnt until `noteLearnt` is called.
 */
export async function saveMeetingAnalysis(
  store: LocalStore,
  userId: UserId,
  meetingId: MeetingId,
  analysis: MeetingAnalysis,
  madeFrom?: string,
): Promise<void> {
  if (!meetingId?.trim()) return;
  inTransaction(store.db, () => {
    store.append({ recordType: ANALYSIS_RECORD_TYPE, userId, payload: { meetingId, analysis } });
    if (madeFrom === undefined) return;
    prepared<[MeetingId, string]>(
      store.db,
      'REPLACE INTO unlearnt_meetings (meeting_id, made_from) VALUES (?, ?)',
    ).run(meetingId, madeFrom);
  });
}

/** Call this when the project memory has what it should keep of the meeting. */
export function noteLearnt({ db }: LocalStore, meetingId: MeetingId): void {
  prepared<[MeetingId]>(db, 'DELETE FROM unlearnt_meetings WHERE meeting_id = ?').run(meetingId);
}

/**
 * Returns from what a meeting's analysis was made, if the project memory hasn't learnt from it yet: the
 * program ended, or the model failed.
 */
export function unlearntFrom({ db }: LocalStore, meetingId: MeetingId): string | undefined {
  return prepared<[MeetingId], { madeFrom: string }>(
    db,
    'SELECT made_from AS madeFrom FROM unlearnt_meetings WHERE meeting_id = ?',
  ).get(meetingId)?.madeFrom;
}

export function getMeetingAnalysis(
  store: LocalStore,
  meetingId: MeetingId,
): StoredMeetingAnalysis | null {
  const row = prepared<[MeetingId], AnalysisRow>(
    store.db,
    `SELECT payload, created_at AS createdAt FROM memory_records
     WHERE record_type = '${ANALYSIS_RECORD_TYPE}' AND ${payloadMember('meetingId')} = ?
       AND json_type(payload, '$.analysis') = 'object' ORDER BY seq DESC LIMIT 1`,
  ).get(meetingId);
  return row ? toStored(row) : null;
}

interface MeetingList {
  /** The most recently analysed last. */
  readonly rows: Map<MeetingId, MeetingListRow>;
  readonly readUpTo: Map<string, number>;
}

/** One list per open memory. Records are only ever added, so each call reads only the new ones. */
const lists = new WeakMap<MemoryDb, MeetingList>();

/** Returns every meeting with an analysis, the most recently analysed first. */
export async function listMeetings({ db }: LocalStore): Promise<MeetingListRow[]> {
  const { rows, readUpTo } = lists.get(db) ?? { rows: new Map(), readUpTo: new Map() };
  lists.set(db, { rows, readUpTo });
  await readNewRecords(db, ANALYSIS_RECORD_TYPE, readUpTo, ({ payload, createdAt }) => {
    const meetingId = meetingIdOf(payload);
    const { analysis } = asRecord(payload);
    if (meetingId === undefined || !isRecord(analysis)) return;
    putLast(rows, meetingId, toListRow(meetingId, analysis, createdAt));
  });
  return [...rows.values()].toReversed();
}

function toListRow(
  meetingId: MeetingId,
  analysis: UnknownRecord,
  createdAt: string,
): MeetingListRow {
  const summary = textField(analysis, 'summary') ?? '';
  return {
    meetingId,
    shortSummary: textField(analysis, 'shortSummary') || cutText(summary, SHORT_SUMMARY_MAX_CHARS),
    decisions: countOf(analysis['decisions']),
    actions: countOf(analysis['actions']),
    topics: countOf(analysis['topics']),
    openQuestions: countOf(analysis['openQuestions']),
    createdAt,
  };
}

function toStored({ payload, createdAt }: AnalysisRow): StoredMeetingAnalysis {
  const { meetingId, analysis } = JSON.parse(payload) as StoredMeetingAnalysis;
  return {
    meetingId,
    analysis: {
      ...analysis,
      openQuestions: textItems(analysis.openQuestions),
      nextSteps: textItems(analysis.nextSteps),
    },
    createdAt,
  };
}

function textItems(list: unknown): TextItem[] {
  return Array.isArray(list) ? list.map(normalizeTextItem) : [];
}

function countOf(list: unknown): number {
  return Array.isArray(list) ? list.length : 0;
}
