import { mkdirSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname } from 'node:path';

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

/** Nothing else should write to this file, and if something does, the program must not block for it. */
const BUSY_TIMEOUT_MS = 50;

/** Opens the file, replacing it if it is damaged. Throws if it can't be opened. */
export function openSpoolFile(path: string): Database.Database {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  try {
    return openFile(path);
  } catch (error) {
    if (!isDamaged(error)) throw error;
    return replaceSpoolFile(path);
  }
}

/**
 * Creates a new file and sets the damaged one aside. Its events are read again from their sources, and
 * the back end recognises them by the device's id.
 */
export function replaceSpoolFile(path: string): Database.Database {
  const deviceId = readDeviceId(path);
  const kept = `${path}.damaged`;
  renameSync(path, kept);
  console.warn(`[telemetry] ${basename(path)} was damaged, and is kept as ${basename(kept)}`);
  for (const part of ['-wal', '-shm']) rmSync(path + part, { force: true });
  const db = openFile(path);
  if (deviceId !== undefined) {
    db.prepare('INSERT INTO telemetry_meta (key, value) VALUES (?, ?)').run('deviceId', deviceId);
  }
  return db;
}

function openFile(path: string): Database.Database {
  const db = new Database(path, { timeout: BUSY_TIMEOUT_MS });
  try {
    db.pragma('journal_mode = WAL');
    // The program doesn't wait for a busy disk. Anything that a power failure damages here can be
    // replaced.
    db.pragma('synchronous = OFF');
    db.exec(SCHEMA);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

/** Returns whether SQLite found the file itself damaged. */
export function isDamaged(error: unknown): boolean {
  return error instanceof SqliteError && /^SQLITE_(CORRUPT|NOTADB)/.test(error.code);
}

/** Most of a damaged file can still be read. */
function readDeviceId(path: string): unknown {
  let db: Database.Database | undefined;
  try {
    db = new Database(path, { readonly: true });
    return db.prepare(`SELECT value FROM telemetry_meta WHERE key = 'deviceId'`).pluck().get();
  } catch {
    return undefined;
  } finally {
    db?.close();
  }
}
