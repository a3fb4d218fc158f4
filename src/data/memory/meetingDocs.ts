import { setImmediate as nextTurn } from 'node:timers/promises';

import type { MeetingId } from '../../shared/ids.ts';
import { inTransaction, prepared } from '../../shared/sqlite.ts';
import type { MemoryDb } from './database.ts';

/** What can be searched of a meeting, apart from its transcript. */
interface MeetingDoc {
  readonly meetingId: MeetingId;
  /**
   * Identifies the state of everything from which the document is made. When it changes, the document
   * is made again.
   */
  readonly madeFrom: string;
  readonly makeDoc: () => string;
}

const DOCS_AT_ONCE = 25;

/**
 * Replaces all documents with the given ones, one per meeting. Callers do so before each search, so few
 * are new. If there are many, they are written a few at a time. A live meeting waits neither for all of
 * them nor for the search that follows.
 */
export async function rebuildMeetingDocs(db: MemoryDb, docs: readonly MeetingDoc[]): Promise<void> {
  let isDone = false;
  // Others may write between two turns, so each turn checks again what is missing.
  for (let turns = docs.length / DOCS_AT_ONCE; turns >= 0 && !isDone; turns -= 1) {
    isDone = writeDocs(db, docs);
    await nextTurn();
  }
}

/** Returns whether there is nothing left to do. */
function writeDocs(db: MemoryDb, docs: readonly MeetingDoc[]): boolean {
  const stored = new Map(storedDocs(db).map((row) => [row.meetingId, row]));
  const outdated = docs.filter(
    ({ meetingId, madeFrom }) => stored.get(meetingId)?.madeFrom !== madeFrom,
  );
  for (const { meetingId } of docs) stored.delete(meetingId);
  if (outdated.length === 0 && stored.size === 0) return true;
  inTransaction(db, () => {
    for (const { docRow } of stored.values()) {
      prepared(db, 'DELETE FROM doc_fts WHERE rowid = ?').run(docRow);
      prepared(db, 'DELETE FROM meeting_docs WHERE doc_row = ?').run(docRow);
    }
    for (const { meetingId, madeFrom, makeDoc } of outdated.slice(0, DOCS_AT_ONCE)) {
      const [row] = prepared<[string, string], { docRow: number }>(
        db,
        `INSERT INTO meeting_docs (meeting_id, made_from) VALUES (?, ?)
         ON CONFLICT (meeting_id) DO UPDATE SET made_from = excluded.made_from
         RETURNING doc_row AS docRow`,
      ).all(meetingId, madeFrom);
      prepared(db, 'REPLACE INTO doc_fts (rowid, meeting_id, doc) VALUES (?, ?, ?)').run(
        row?.docRow,
        meetingId,
        makeDoc(),
      );
    }
  });
  return outdated.length <= DOCS_AT_ONCE;
}

interface StoredDoc {
  docRow: number;
  meetingId: MeetingId;
  madeFrom: string;
}

function storedDocs(db: MemoryDb): StoredDoc[] {
  const rows = prepared<[], StoredDoc>(
    db,
    'SELECT doc_row AS docRow, meeting_id AS meetingId, made_from AS madeFrom FROM meeting_docs',
  ).all();
  const indexed = prepared<[], { count: number }>(
    db,
    'SELECT count(*) AS count FROM doc_fts_docsize',
  ).get();
  if (indexed?.count === rows.length) return rows;
  // A damaged index is recreated empty.
  inTransaction(db, () => {
    prepared(db, 'DELETE FROM doc_fts').run();
    prepared(db, 'DELETE FROM meeting_docs').run();
  });
  return [];
}
