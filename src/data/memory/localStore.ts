import { SqliteError } from 'better-sqlite3';

import type { UserId } from '../../shared/ids.ts';
import { parseJson } from '../../shared/input.ts';
import { inTransaction, prepared } from '../../shared/sqlite.ts';
import type { MemoryDb } from './database.ts';

/** One entry in the record log. It never changes: a later version is a new record. */
export interface MemoryRecord {
  readonly id: string;
  readonly recordType: string;
  readonly userId: UserId;
  /** Its position in the log, across all types, starting at 1. */
  readonly seq: number;
  /** ISO 8601 in UTC with milliseconds. */
  readonly createdAt: string;
  /** Always equal to `createdAt`. */
  readonly updatedAt: string;
  /** Sent along with the record. Nothing in this program uses it. */
  readonly tier: string;
  /** Any JSON value. */
  readonly payload: unknown;
}

interface NewRecord {
  readonly recordType: string;
  readonly userId: UserId;
  /** Stored as null if missing. */
  readonly payload?: unknown;
  readonly id?: string | undefined;
  /** Defaults to "eager". */
  readonly tier?: string | undefined;
}

/**
 * A user's record log, which is only ever added to. The back end has a copy of it, but this is the
 * authoritative one.
 */
export interface LocalStore {
  /** The underlying connection, for reads in SQL and for several appends in one transaction. */
  readonly db: MemoryDb;
  /** Throws if the given id already exists. */
  append(record: NewRecord): MemoryRecord;
  /** Sorted by `seq`. Without a record type, returns all types. */
  readAll(recordType?: string): MemoryRecord[];
  /** Returns what the back end has not accepted yet, sorted by `seq`. */
  getUnsynced(options?: { limit?: number; afterSeq?: number }): MemoryRecord[];
  /** Ignores unknown ids. */
  markSynced(ids: readonly string[]): void;
  count(): { total: number; unsynced: number };
}

interface LocalStoreOptions {
  /** Epoch milliseconds. */
  readonly now?: () => number;
  readonly genId?: () => string;
}

interface RecordRow {
  id: string;
  record_type: string;
  user_id: UserId;
  seq: number;
  created_at: string;
  updated_at: string;
  tier: string;
  payload: string;
}

const COLUMNS = 'id, record_type, user_id, seq, created_at, updated_at, tier, payload';

// Reads the highest seq of each half of idx_records_synced: two lookups, whereas max(seq) would read
// the whole table.
const INSERT = `
INSERT INTO memory_records (${COLUMNS}, synced)
SELECT @id, @recordType, @userId,
  1 + max(
    coalesce((SELECT max(seq) FROM memory_records WHERE synced = 0), 0),
    coalesce((SELECT max(seq) FROM memory_records WHERE synced = 1), 0)
  ),
  @createdAt, @createdAt, @tier, @payload, 0
RETURNING seq`;

/** Far more than chance requires, and a limit for a generator that repeats itself. */
const MAX_ID_DRAWS = 20;

export function createLocalStore(db: MemoryDb, options: LocalStoreOptions = {}): LocalStore {
  const now = options.now ?? Date.now;
  const genId = options.genId ?? (() => newRecordId(now()));

  function insert(id: string, record: NewRecord): MemoryRecord {
    const { recordType, userId, payload, tier = 'eager' } = record;
    const createdAt = new Date(now()).toISOString();
    // Only `all` reads to the end of the statement, which is where a failed commit is reported.
    const [row] = prepared<[object], { seq: number }>(db, INSERT).all({
      id,
      recordType,
      userId,
      createdAt,
      tier,
      payload: JSON.stringify(payload ?? null),
    });
    const seq = row?.seq ?? 0;
    return { id, recordType, userId, seq, createdAt, updatedAt: createdAt, tier, payload };
  }

  return {
    db,
    append(record) {
      if (record.id !== undefined) return insert(record.id, record);
      for (let draw = 1; ; draw++) {
        try {
          return insert(genId(), record);
        } catch (error) {
          if (draw === MAX_ID_DRAWS || !isTakenId(error)) throw error;
        }
      }
    },
    readAll(recordType) {
      const rows = recordType
        ? prepared<[string], RecordRow>(
            db,
            `SELECT ${COLUMNS} FROM memory_records WHERE record_type = ? ORDER BY seq`,
          ).all(recordType)
        : prepared<[], RecordRow>(db, `SELECT ${COLUMNS} FROM memory_records ORDER BY seq`).all();
      return rows.flatMap(toRecord);
    },
    getUnsynced({ limit = -1, afterSeq = 0 } = {}) {
      return prepared<[number, number], RecordRow>(
        db,
        `SELECT ${COLUMNS} FROM memory_records WHERE synced = 0 AND seq > ? ORDER BY seq LIMIT ?`,
      )
        .all(afterSeq, limit)
        .flatMap(toRecord);
    },
    markSynced(ids) {
      const mark = prepared<[string]>(db, 'UPDATE memory_records SET synced = 1 WHERE id = ?');
      inTransaction(db, () => {
        for (const id of ids) mark.run(id);
      });
    },
    count() {
      const row = prepared<[], { total: number; unsynced: number }>(
        db,
        `SELECT (SELECT count(*) FROM memory_records) AS total,
                (SELECT count(*) FROM memory_records WHERE synced = 0) AS unsynced`,
      ).get();
      return row ?? { total: 0, unsynced: 0 };
    },
  };
}

function newRecordId(nowMs: number): string {
  return `mem_${nowMs.toString(36)}_${Math.floor(Math.random() * 1_000_000).toString(36)}`;
}

function isTakenId(error: unknown): boolean {
  return error instanceof SqliteError && error.code === 'SQLITE_CONSTRAINT_PRIMARYKEY';
}

/**
 * Returns an empty list for a record that a damaged disk made unreadable, so that the others aren't
 * affected.
 */
function toRecord(row: RecordRow): MemoryRecord[] {
  const payload = parseJson(row.payload);
  if (payload === undefined) return [];
  return [
    {
      id: row.id,
      recordType: row.record_type,
      userId: row.user_id,
      seq: row.seq,
      createdAt: row.created_at,
      updatedAt: row.updated_at,
      tier: row.tier,
      payload,
    },
  ];
}
