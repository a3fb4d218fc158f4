import { setImmediate as nextTurn } from 'node:timers/promises';

import type { MemoryDb } from '../../data/memory/database.ts';
import { inScope, type SegmentScope, scopeValues } from '../../data/memory/segmentScope.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { prepared } from '../../shared/sqlite.ts';

/** A final utterance. */
export interface Utterance {
  /** Its position in the order of insertion. */
  readonly ord: number;
  readonly meetingId: MeetingId;
  readonly speaker: string | null;
  readonly text: string;
  readonly timestamp: string;
}

const COLUMNS = 'ord, meeting_id AS meetingId, speaker, text, timestamp';

export interface Page {
  readonly offset: number;
  readonly limit: number;
  /** How many there are in total. */
  readonly total: number;
}

/** Returns part of the scope's utterances, sorted by time. */
export function pageOfUtterances(
  db: MemoryDb,
  scope: SegmentScope,
  { offset, limit, total }: Page,
): Utterance[] {
  // To reach a page, SQLite must walk past all earlier ones, so a late one is read from the end.
  const isLate = offset > total / 2;
  const order = isLate ? 'timestamp DESC, ord DESC' : 'timestamp, ord';
  return prepared<[object], Utterance>(
    db,
    `SELECT ${COLUMNS} FROM transcript_segments WHERE ord IN (
       SELECT ord FROM transcript_segments WHERE ${inScope(scope)}
       ORDER BY ${order} LIMIT @limit OFFSET @offset)
     ORDER BY timestamp, ord`,
  ).all({
    ...scopeValues(scope),
    limit: Math.max(Math.min(limit, total - offset), 0),
    offset: isLate ? Math.max(total - offset - limit, 0) : offset,
  });
}

/** Counting years of meetings takes a while, so this lets other work run in between. */
const MEETINGS_COUNTED_AT_ONCE = 50;

export async function countUtterances(db: MemoryDb, scope: SegmentScope): Promise<number> {
  const { meetingIds } = scope;
  if (!meetingIds) return countAtOnce(db, scope);
  let count = 0;
  for (let from = 0; from < meetingIds.length; from += MEETINGS_COUNTED_AT_ONCE) {
    if (from > 0) await nextTurn();
    const some = meetingIds.slice(from, from + MEETINGS_COUNTED_AT_ONCE);
    count += countAtOnce(db, { ...scope, meetingIds: some });
  }
  return count;
}

function countAtOnce(db: MemoryDb, scope: SegmentScope): number {
  const row = prepared<[object], { count: number }>(
    db,
    `SELECT count(*) AS count FROM transcript_segments WHERE ${inScope(scope)}`,
  ).get(scopeValues(scope));
  return row?.count ?? 0;
}

/**
 * Returns the utterance with this many before and after it in its meeting, in the order of insertion.
 */
export function utterancesAround(db: MemoryDb, hit: Utterance, count: number): Utterance[] {
  // The plus stops SQLite from searching all other meetings for this one.
  const side = (condition: string) =>
    prepared<[string, number, number], Utterance>(
      db,
      `SELECT ${COLUMNS} FROM transcript_segments
       WHERE meeting_id = ? AND is_final = 1 AND +ord ${condition} LIMIT ?`,
    ).all(hit.meetingId, hit.ord, count);
  return [...side('< ? ORDER BY ord DESC').reverse(), hit, ...side('> ? ORDER BY ord')];
}

/** Returns every label of a final utterance, by jumping through the index of speakers. */
export function speakerLabels(db: MemoryDb): string[] {
  return prepared<[], { speaker: string }>(
    db,
    `WITH RECURSIVE label (speaker) AS (
       SELECT min(speaker) FROM transcript_segments WHERE is_final = 1
       UNION ALL
       SELECT (SELECT min(speaker) FROM transcript_segments
               WHERE is_final = 1 AND speaker > label.speaker)
       FROM label WHERE speaker IS NOT NULL)
     SELECT speaker FROM label WHERE speaker IS NOT NULL`,
  )
    .all()
    .map(({ speaker }) => speaker);
}

/** Returns the labels of one meeting in the order in which they are first heard. */
export function meetingSpeakers(db: MemoryDb, meetingId: MeetingId): string[] {
  return prepared<[MeetingId], { speaker: string }>(
    db,
    `SELECT speaker FROM transcript_segments
     WHERE meeting_id = ? AND is_final = 1 AND speaker IS NOT NULL
     GROUP BY speaker ORDER BY min(timestamp), min(ord)`,
  )
    .all(meetingId)
    .map(({ speaker }) => speaker);
}

/** Returns every meeting with a transcript, by jumping through the index of meetings. */
export function transcribedMeetings(db: MemoryDb): MeetingId[] {
  return prepared<[], { id: MeetingId }>(
    db,
    `WITH RECURSIVE meeting (id) AS (
       SELECT min(meeting_id) FROM transcript_segments
       UNION ALL
       SELECT (SELECT min(meeting_id) FROM transcript_segments WHERE meeting_id > meeting.id)
       FROM meeting WHERE id IS NOT NULL)
     SELECT id FROM meeting WHERE id IS NOT NULL`,
  )
    .all()
    .map(({ id }) => id);
}

/** Returns when a meeting's first final utterance was heard, or null if there is none. */
export function firstHeardAt(db: MemoryDb, meetingId: MeetingId): string | null {
  const row = prepared<[MeetingId], { first: string | null }>(
    db,
    `SELECT min(timestamp) AS first FROM transcript_segments
     WHERE meeting_id = ? AND is_final = 1`,
  ).get(meetingId);
  return row?.first ?? null;
}
