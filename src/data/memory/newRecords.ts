import { setImmediate as nextTurn } from 'node:timers/promises';

import { parseJson } from '../../shared/input.ts';
import { prepared } from '../../shared/sqlite.ts';
import type { MemoryDb } from './database.ts';

interface NewRecord {
  readonly seq: number;
  /** Undefined if it is damaged. */
  readonly payload: unknown;
  readonly createdAt: string;
}

const RECORDS_AT_ONCE = 50;

/**
 * Passes on the records of a type that have been added since the last call, oldest first. `readUpTo` is
 * the last one that has been read of each type. The first call reads a few at a time, so that it
 * doesn't hold up a live meeting. Overlapping calls share the work.
 */
export async function readNewRecords(
  db: MemoryDb,
  recordType: string,
  readUpTo: Map<string, number>,
  keep: (record: NewRecord) => void,
): Promise<void> {
  const page = prepared<[string, number], { seq: number; payload: string; createdAt: string }>(
    db,
    `SELECT seq, payload, created_at AS createdAt FROM memory_records
     WHERE record_type = ? AND seq > ? ORDER BY seq LIMIT ${RECORDS_AT_ONCE}`,
  );
  for (;;) {
    const rows = page.all(recordType, readUpTo.get(recordType) ?? 0);
    for (const row of rows) keep({ ...row, payload: parseJson(row.payload) });
    const last = rows.at(-1);
    if (last) readUpTo.set(recordType, last.seq);
    if (rows.length < RECORDS_AT_ONCE) return;
    await nextTurn();
  }
}

/** Moves an existing key to the end. */
export function putLast<Key, Value>(map: Map<Key, Value>, key: Key, value: Value): void {
  map.delete(key);
  map.set(key, value);
}
