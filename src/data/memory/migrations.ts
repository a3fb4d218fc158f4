import type { Database } from 'better-sqlite3';

/**
 * Changes the structure of a file that contains rows. Runs once for each older file, before the schema
 * adds what is missing. A table that doesn't exist yet is therefore created with the change, and the
 * migration must skip it.
 */
export type Migration = (db: Database) => void;

/**
 * Numbered by their position, from 1. Only add to the end, and never reorder or change one that has
 * been released. A new file counts as having had them all.
 */
export const MIGRATIONS: readonly Migration[] = [addWindowOfSegments];

function addWindowOfSegments(db: Database): void {
  const columns = db.pragma('table_info(transcript_segments)') as { name: string }[];
  // A file that was rebuilt from a damaged one may have the column, but not the number.
  if (columns.length === 0 || columns.some(({ name }) => name === 'window_ms')) return;
  db.exec('ALTER TABLE transcript_segments ADD COLUMN window_ms INTEGER');
}

/**
 * Runs the migrations that the file hasn't had yet, either all or none. Its `user_version` is the
 * number of the last one.
 */
export function migrate(db: Database, migrations: readonly Migration[]): void {
  const done = () => db.pragma('user_version', { simple: true }) as number;
  if (done() >= migrations.length) return;
  db.transaction(() => {
    // Checked again after locking, because another process may have opened the file at the same time.
    for (const migration of migrations.slice(done())) migration(db);
    db.pragma(`user_version = ${migrations.length}`);
  }).immediate();
}
