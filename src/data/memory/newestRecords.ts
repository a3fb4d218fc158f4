import { setImmediate as nextTurn } from 'node:timers/promises';

import { parseJson } from '../../shared/input.ts';
import { prepared } from '../../shared/sqlite.ts';
import type { MemoryDb } from './database.ts';
import type { MemoryRecord } from './localStore.ts';

type ReadRecord = Pick<MemoryRecord, 'id' | 'createdAt' | 'payload'>;

const RECORDS_AT_ONCE = 50;

/**
 * Yields the records of a type, newest first, for readers that may need all of them. Reads a few at a
 * time, so that it doesn't hold up a live meeting. A damaged payload is undefined.
 */
export async function* newestRecords(
  db: MemoryDb,
  recordType: string,
): AsyncGenerator<ReadRecord, void, void> {
  const page = prepared<[string, number], Record<'id' | 'createdAt' | 'payload', string> & Seq>(
    db,
    `SELECT id, seq, created_at AS createdAt, payload FROM memory_records
     WHERE record_type = ? AND seq < ? ORDER BY seq DESC LIMIT ${RECORDS_AT_ONCE}`,
  );
  let before = Number.MAX_SAFE_INTEGER;
  for (;;) {
    const rows = page.all(recordType, before);
    for (const { id, createdAt, payload } of rows) {
      yield { id, createdAt, payload: parseJson(payload) };
    }
    if (rows.length < RECORDS_AT_ONCE) return;
    before = rows.at(-1)?.seq ?? 0;
    await nextTurn();
  }
}

interface Seq {
  readonly seq: number;
}
