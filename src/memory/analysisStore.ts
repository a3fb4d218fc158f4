import { cutText } from '../shared/text.ts';
import { prepared } from '../shared/sqlite.ts';
import type { LocalStore } from './localStore.ts';
import { type MeetingAnalysis, normalizeTextItem, type TextItem } from './meetingAnalysis.ts';

/** The newest analysis of one meeting. */
export interface StoredMeetingAnalysis {
  readonly meetingId: string;
  readonly analysis: MeetingAnalysis;
  /** When this analysis was stored. */
  readonly createdAt: string;
}

/** One meeting in a list: counts where the analysis has lists. */
export interface MeetingListRow {
  readonly meetingId: string;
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

// SQLite's JSON functions raise for a damaged text, and one such row would hide all meetings.
const SOUND_ANALYSES = `
FROM memory_records WHERE record_type = '${ANALYSIS_RECORD_TYPE}' AND iif(json_valid(payload),
  json_type(payload, '$.meetingId') = 'text' AND json_type(payload, '$.analysis') = 'object', 0)`;

/** Appends: the newest analysis of a meeting holds. A blank meeting id stores nothing. */
export async function saveMeetingAnalysis(
  store: LocalStore,
  userId: string,
  meetingId: string,
  analysis: MeetingAnalysis,
): Promise<void> {
  if (!meetingId?.trim()) return;
  store.append({ recordType: ANALYSIS_RECORD_TYPE, userId, payload: { meetingId, analysis } });
}

/** Reads one meeting. For many at once, `listMeetingAnalyses` reads the log once. */
export function getMeetingAnalysis(
  store: LocalStore,
  meetingId: string,
): StoredMeetingAnalysis | null {
  const row = prepared<[string], AnalysisRow>(
    store.db,
    `SELECT payload, created_at AS createdAt ${SOUND_ANALYSES}
       AND iif(json_valid(payload), json_extract(payload, '$.meetingId') = ?, 0) ORDER BY seq DESC LIMIT 1`,
  ).get(meetingId);
  return row ? toStored(row) : null;
}

/** The newest analysis of every meeting, the last stored first. */
export function listMeetingAnalyses(store: LocalStore): StoredMeetingAnalysis[] {
  // Where max() is selected, the other columns come from the row that has it.
  return prepared<[], AnalysisRow>(
    store.db,
    `SELECT payload, created_at AS createdAt, max(seq) AS newest ${SOUND_ANALYSES}
     GROUP BY json_extract(payload, '$.meetingId') ORDER BY newest DESC`,
  )
    .all()
    .map(toStored);
}

/** Every meeting that has an analysis, the last analysed first. */
export function listMeetings(store: LocalStore): MeetingListRow[] {
  return listMeetingAnalyses(store).map(({ meetingId, analysis, createdAt }) => ({
    meetingId,
    shortSummary: analysis.shortSummary || cutText(analysis.summary ?? '', SHORT_SUMMARY_MAX_CHARS),
    decisions: countOf(analysis.decisions),
    actions: countOf(analysis.actions),
    topics: countOf(analysis.topics),
    openQuestions: analysis.openQuestions.length,
    createdAt,
  }));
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
