import Database from 'better-sqlite3';

import { migrate } from './migrations.ts';
import { SCHEMA } from './schema.ts';

/**
 * The one connection to a user's memory file. Everything that works on the partition shares it, and
 * every statement runs at once on the calling thread.
 */
export type MemoryDb = Database.Database;

/** Opens the file, whose folder must exist, or `:memory:`. Raises whatever goes wrong. */
export function openDatabase(path: string): MemoryDb {
  const db = new Database(path);
  try {
    db.pragma('journal_mode = WAL');
    db.transaction(() => db.exec(SCHEMA))();
    migrate(db);
    indexOlderSegments(db);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

/** The triggers cover only what was written since they exist. */
function indexOlderSegments(db: MemoryDb): void {
  // A count over seg_fts itself would read the segments' table and always agree.
  const counts = db
    .prepare<[], { stored: number; indexed: number }>(
      `SELECT (SELECT count(*) FROM transcript_segments) AS stored,
              (SELECT count(*) FROM seg_fts_docsize) AS indexed`,
    )
    .get();
  if (counts?.stored !== counts?.indexed) {
    db.exec(`INSERT INTO seg_fts (seg_fts) VALUES ('rebuild')`);
  }
}

/**
 * Runs what takes more than one statement: all of it holds, or none. It locks the file first, since a
 * second process may have it open and write between a read and the write that rests on it.
 */
export function inTransaction<Result>(db: MemoryDb, work: () => Result): Result {
  return db.transaction(work).immediate();
}

const statements = new WeakMap<MemoryDb, Map<string, Database.Statement<never[]>>>();

/**
 * The statement, compiled once for each connection. It is shared: use `run`, `get` and `all`, and
 * leave its modes (`pluck`, `raw`, `iterate`) alone.
 */
export function prepared<Parameters extends unknown[], Row = unknown>(
  db: MemoryDb,
  sql: string,
): Database.Statement<Parameters, Row> {
  let known = statements.get(db);
  if (!known) statements.set(db, (known = new Map()));
  let statement = known.get(sql);
  if (!statement) known.set(sql, (statement = db.prepare<never[]>(sql)));
  return statement as unknown as Database.Statement<Parameters, Row>;
}
