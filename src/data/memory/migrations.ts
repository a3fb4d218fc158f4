import type { Database } from 'better-sqlite3';

/**
 * Changes objects of a file that holds rows. Runs once for each file that is older, and before the schema
 * adds what is missing: so a table that isn't there yet comes with the change, and is left to it.
 */
export type Migration = (db: Database) => void;

/**
 * Numbered by their place, from 1: append only, never reorder or change one that shipped. A new file
 * has them all behind it.
 */
export const MIGRATIONS: readonly Migration[] = [addWindowOfSegments];

function addWindowOfSegments(db: Database): void {
  const columns = db.pragma('table_info(transcript_segments)') as { name: string }[];
  // A file that was rebuilt from a damaged one may have the column, but not the number.
  if (columns.length === 0 || columns.some(({ name }) => name === 'window_ms')) return;
  db.exec('ALTER TABLE transcript_segments ADD COLUMN window_ms INTEGER');
}

/** Runs what the file has not had yet, all or none. Its `user_version` is the number of the last one. */
export function migrate(db: Database, migrations: readonly Migration[]): void {
  const done = () => db.pragma('user_version', { simple: true }) as number;
  if (done() >= migrations.length) return;
  db.transaction(() => {
    // Asked again behind the lock: another process may have opened the file at the same time.
    for (const migration of migrations.slice(done())) migration(db);
    db.pragma(`user_version = ${migrations.length}`);
  }).immediate();
}
