import type { MeetingId } from '../../shared/ids.ts';
import { isRecord, type UnknownRecord } from '../../shared/input.ts';
import { inTransaction, prepared } from '../../shared/sqlite.ts';
import type { MemoryDb } from './database.ts';
import { isPlaceholderName } from './speakerLabels.ts';

/** One utterance in a meeting. */
export interface TranscriptSegment {
  /** May be empty. */
  readonly text: string;
  /** A name, or a label from diarisation. */
  readonly speaker?: string | null | undefined;
  /** The audio channel, in the terms of the code that wrote it. */
  readonly channel?: string | null | undefined;
  /** ISO 8601 in UTC with milliseconds, because segments are sorted by comparing it as a string. */
  readonly timestamp: string;
  readonly isFinal: boolean;
  readonly confidence?: number | undefined;
  /** When the capture window in which it was heard started, in epoch milliseconds. Isn't read back. */
  readonly windowStartMs?: number | undefined;
}

/** The transcripts of one user's meetings. Each call does its work before it first yields. */
export interface TranscriptStore {
  /**
   * Stores the batch completely or not at all. Leaves out entries without a text and a timestamp, and
   * fields that a segment doesn't have.
   */
  append(meetingId: MeetingId, segments: readonly unknown[]): Promise<void>;
  /** Sorted by time. Interim segments are stored, but never read back. */
  getFinalSegments(meetingId: MeetingId): Promise<TranscriptSegment[]>;
  /** Returns the final segments of one capture window, in the order in which they were stored. */
  getWindowSegments(meetingId: MeetingId, windowStartMs: number): Promise<TranscriptSegment[]>;
  /** Returns the final segments in the format of `formatSegmentsForInsights`. */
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

/** Replaces everything that a meeting has, or changes nothing. */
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

/** Returns one line per segment: "[Speaker]: text". */
export function formatSegmentsForInsights(
  segments: readonly Pick<TranscriptSegment, 'speaker' | 'text'>[],
): string {
  return segments
    .map(
      ({ speaker, text }) => `[${isPlaceholderName(speaker ?? '') ? 'Unknown' : speaker}]: ${text}`,
    )
    .join('\n');
}

function isStorable(segment: unknown): segment is UnknownRecord {
  return (
    isRecord(segment) &&
    typeof segment['text'] === 'string' &&
    typeof segment['timestamp'] === 'string'
  );
}
