import type { MeetingId } from '../../shared/ids.ts';
import { isRecord, type UnknownRecord } from '../../shared/input.ts';
import { inTransaction, prepared } from '../../shared/sqlite.ts';
import type { MemoryDb } from './database.ts';

/** One utterance of a meeting. */
export interface TranscriptSegment {
  /** May be empty. */
  readonly text: string;
  /** A name or a diarisation label. */
  readonly speaker?: string | null | undefined;
  /** The audio channel in the writer's own words. */
  readonly channel?: string | null | undefined;
  /** ISO 8601 in UTC with milliseconds: segments are ordered by comparing it as text. */
  readonly timestamp: string;
  readonly isFinal: boolean;
  readonly confidence?: number | undefined;
  /** When the window of the capture began in which it was heard, in epoch milliseconds. Isn't read back. */
  readonly windowStartMs?: number | undefined;
}

/** The transcripts of one user's meetings. Each call does its work before it first yields. */
export interface TranscriptStore {
  /**
   * Stores the batch whole or not at all. Entries without a text and a timestamp are left out, and
   * so are fields that a segment doesn't have.
   */
  append(meetingId: MeetingId, segments: readonly unknown[]): Promise<void>;
  /** In the order of time. Interim segments are stored, but never read back. */
  getFinalSegments(meetingId: MeetingId): Promise<TranscriptSegment[]>;
  /** The final segments of one window of the capture, in the order in which they were stored. */
  getWindowSegments(meetingId: MeetingId, windowStartMs: number): Promise<TranscriptSegment[]>;
  /** The final segments as `formatSegmentsForInsights` writes them. */
  getFinalText(meetingId: MeetingId): Promise<string>;
}

interface SegmentRow {
  text: string;
  speaker: string | null;
  channel: string | null;
  timestamp: string;
  confidence: number | null;
}

export function createTranscriptStore(db: MemoryDb): TranscriptStore {
  async function getFinalSegments(meetingId: MeetingId): Promise<TranscriptSegment[]> {
    return prepared<[MeetingId], SegmentRow>(
      db,
      `SELECT text, speaker, channel, timestamp, confidence FROM transcript_segments
       WHERE meeting_id = ? AND is_final = 1 ORDER BY timestamp, ord`,
    )
      .all(meetingId)
      .map(finalSegment);
  }

  return {
    async append(meetingId, segments) {
      inTransaction(db, () => insertSegments(db, meetingId, segments));
    },
    getFinalSegments,
    async getWindowSegments(meetingId, windowStartMs) {
      return prepared<[MeetingId, number], SegmentRow>(
        db,
        `SELECT text, speaker, channel, timestamp, confidence FROM transcript_segments
         WHERE meeting_id = ? AND is_final = 1 AND window_ms = ? ORDER BY ord`,
      )
        .all(meetingId, windowStartMs)
        .map(finalSegment);
    },
    async getFinalText(meetingId) {
      return formatSegmentsForInsights(await getFinalSegments(meetingId));
    },
  };
}

function finalSegment({ confidence, ...segment }: SegmentRow): TranscriptSegment {
  return { ...segment, isFinal: true, ...(confidence === null ? {} : { confidence }) };
}

/** Puts others in the place of all that a meeting has, or changes nothing. */
export function replaceSegments(
  db: MemoryDb,
  meetingId: MeetingId,
  segments: readonly unknown[],
): void {
  inTransaction(db, () => {
    prepared<[MeetingId]>(db, 'DELETE FROM transcript_segments WHERE meeting_id = ?').run(
      meetingId,
    );
    insertSegments(db, meetingId, segments);
  });
}

function insertSegments(db: MemoryDb, meetingId: MeetingId, segments: readonly unknown[]): void {
  const insert = prepared(
    db,
    `INSERT INTO transcript_segments
       (meeting_id, text, speaker, channel, timestamp, is_final, confidence, window_ms)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  for (const segment of segments.filter(isStorable)) {
    const { text, speaker, channel, timestamp, isFinal, confidence, windowStartMs } = segment;
    insert.run(
      meetingId,
      text,
      typeof speaker === 'string' ? speaker : null,
      typeof channel === 'string' ? channel : null,
      timestamp,
      isFinal ? 1 : 0,
      typeof confidence === 'number' ? confidence : null,
      typeof windowStartMs === 'number' ? windowStartMs : null,
    );
  }
}

/** One line for each segment: "[Speaker]: text". */
export function formatSegmentsForInsights(
  segments: readonly Pick<TranscriptSegment, 'speaker' | 'text'>[],
): string {
  return segments
    .map(({ speaker, text }) => `[${speaker?.trim() ? speaker : 'Unknown'}]: ${text}`)
    .join('\n');
}

function isStorable(segment: unknown): segment is UnknownRecord {
  return (
    isRecord(segment) &&
    typeof segment['text'] === 'string' &&
    typeof segment['timestamp'] === 'string'
  );
}
