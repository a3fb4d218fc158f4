import { join } from 'node:path';

import Database from 'better-sqlite3';

/** Held until the process ends, however it does. */
let lock: Database.Database | undefined;

/** As under Electron. The lock is a database's own, which the system takes back from a dead process. */
export function isOnlyCopy(userDataFolder: string): boolean {
  lock = new Database(join(userDataFolder, 'running.lock'), { timeout: 0 });
  try {
    lock.exec('BEGIN EXCLUSIVE');
    return true;
  } catch (error) {
    if (error instanceof Database.SqliteError && error.code === 'SQLITE_BUSY') return false;
    throw error;
  }
}
