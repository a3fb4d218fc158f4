import { mkdirSync, renameSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';

import Database, { SqliteError } from 'better-sqlite3';

const SCHEMA = `
CREATE TABLE IF NOT EXISTS telemetry_spool (
  event_id TEXT PRIMARY KEY,
  seq INTEGER NOT NULL,
  kind TEXT NOT NULL,
  ts INTEGER NOT NULL,
  body TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_spool_seq ON telemetry_spool (seq);
CREATE INDEX IF NOT EXISTS idx_spool_ts ON telemetry_spool (ts);
CREATE TABLE IF NOT EXISTS telemetry_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
`;

/** Nobody else writes to it, and the program must not stand still for somebody who does. */
const BUSY_TIMEOUT_MS = 50;

/** Opens the file, or raises why it can't be. A damaged one is kept aside: its sources are still there. */
export function openSpoolFile(path: string): Database.Database {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  try {
    return openFile(path);
  } catch (error) {
    if (!isDamaged(error)) throw error;
    setAside(path);
    return openFile(path);
  }
}

function openFile(path: string): Database.Database {
  const db = new Database(path, { timeout: BUSY_TIMEOUT_MS });
  try {
    db.pragma('journal_mode = WAL');
    // After a power failure the last rows are read again from their sources.
    db.pragma('synchronous = NORMAL');
    db.exec(SCHEMA);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

/** Whether SQLite found the file itself damaged. */
export function isDamaged(error: unknown): boolean {
  return error instanceof SqliteError && /^SQLITE_(CORRUPT|NOTADB)/.test(error.code);
}

export function setAside(path: string): void {
  renameSync(path, `${path}.damaged`);
  for (const part of ['-wal', '-shm']) rmSync(path + part, { force: true });
}
