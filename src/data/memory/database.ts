import Database from 'better-sqlite3';

import { migrate, type Migration, MIGRATIONS } from './migrations.ts';
import { SCHEMA } from './schema.ts';

/**
 * The only connection to a user's memory file. Everything that uses the partition shares it, and every
 * statement runs synchronously.
 */
export type MemoryDb = Database.Database;

/** Opens the file, whose folder must exist, or `:memory:`. Throws if anything goes wrong. */
export function openDatabase(
  path: string,
  migrations: readonly Migration[] = MIGRATIONS,
): MemoryDb {
  const db = new Database(path);
  try {
    db.pragma('journal_mode = WAL');
    const isNew = db.prepare('SELECT name FROM sqlite_schema').get() === undefined;
    if (!isNew) migrate(db, migrations);
    db.transaction(() => {
      db.exec(SCHEMA);
      // The schema already contains what the migrations change.
      if (isNew) db.pragma(`user_version = ${migrations.length}`);
      indexOlderSegments(db);
    })();
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

/**
 * The triggers only cover what has been written since they were added, so if anything is missing from
 * the index, the first segment is. Counting them all would block the program for a second after a year.
 */
function indexOlderSegments(db: MemoryDb): void {
  // Reading seg_fts itself would read the segments' table, and would always match.
  const isComplete = db
    .prepare(
      `SELECT (SELECT min(ord) FROM transcript_segments) IS (SELECT min(id) FROM seg_fts_docsize)
          AND (SELECT max(ord) FROM transcript_segments) IS (SELECT max(id) FROM seg_fts_docsize)`,
    )
    .pluck()
    .get();
  if (!isComplete) db.exec(`INSERT INTO seg_fts (seg_fts) VALUES ('rebuild')`);
}
