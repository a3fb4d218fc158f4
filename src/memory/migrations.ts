import type { Database } from 'better-sqlite3';

/** Changes objects of a file that may hold rows. Runs once for each file, inside a transaction. */
export type Migration = (db: Database) => void;

/**
 * Numbered by their place, from 1: append only, never reorder or change one that shipped. They run
 * after the schema, so on a new file they find its tables empty.
 */
export const MIGRATIONS: readonly Migration[] = [];

/** Runs what the file has not had yet. Its `user_version` is the number of the last one. */
export function migrate(db: Database, migrations: readonly Migration[] = MIGRATIONS): void {
  const done = db.pragma('user_version', { simple: true }) as number;
  for (const [index, migration] of migrations.entries()) {
    if (index < done) continue;
    db.transaction(() => {
      migration(db);
      db.pragma(`user_version = ${index + 1}`);
    })();
  }
}
