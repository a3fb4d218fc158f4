import { copyFileSync, truncateSync } from 'node:fs';
import { join } from 'node:path';

import Database from 'better-sqlite3';

/** Held until the process ends, however it does. */
let lock: Database.Database | undefined;

/** As under Electron. The lock is a database's own, which the system takes back from a dead process. */
export function isOnlyCopy(userDataFolder: string): boolean {
  const path = join(userDataFolder, 'running.lock');
  try {
    return takeLock(path);
  } catch (error) {
    // One that another copy holds is busy, damaged or not.
    if (!isError(error, 'SQLITE_NOTADB')) throw error;
    copyFileSync(path, `${path}.damaged`);
    // Emptied in its place: a new file could take the place of one that another copy has just locked.
    truncateSync(path);
    console.warn('[shell] running.lock was damaged. The old one is kept as running.lock.damaged.');
    return takeLock(path);
  }
}

function takeLock(path: string): boolean {
  lock = new Database(path, { timeout: 0 });
  try {
    // A journal on the disk would find no room on a full one.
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
