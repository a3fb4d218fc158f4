import { copyFileSync, truncateSync } from 'node:fs';
import { join } from 'node:path';

import Database from 'better-sqlite3';

/** Held until the process ends, in any way. */
let lock: Database.Database | undefined;

/**
 * Works as under Electron. The lock belongs to a database, so the system releases it when the process
 * dies.
 */
export function acquireInstanceLock(userDataFolder: string): boolean {
  const path = join(userDataFolder, 'running.lock');
  try {
    return takeLock(path);
  } catch (error) {
    // If another copy holds the lock, it is busy, whether or not it is damaged.
    if (!isError(error, 'SQLITE_NOTADB')) throw error;
    copyFileSync(path, `${path}.damaged`);
    // Emptied in place, because a new file could replace one that another copy has just locked.
    truncateSync(path);
    console.warn('[shell] running.lock was damaged. The old one is kept as running.lock.damaged.');
    return takeLock(path);
  }
}

function takeLock(path: string): boolean {
  // Copies that start at the same moment hinder each other, and without a wait, none would get it.
  lock = new Database(path, { timeout: 200 });
  try {
    // On a full disk, there would be no room for a journal.
    lock.pragma('journal_mode = MEMORY');
    lock.exec('BEGIN EXCLUSIVE');
    return true;
  } catch (error) {
    lock.close();
    if (isError(error, 'SQLITE_BUSY')) return false;
    throw error;
  }
}

function isError(error: unknown, code: string): boolean {
  return error instanceof Database.SqliteError && error.code === code;
}
