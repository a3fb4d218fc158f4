import { writeFileSync } from 'node:fs';

import { SqliteError } from 'better-sqlite3';

import { repairWith } from '../../shared/sqlite.ts';
import type { MemoryDb } from './database.ts';

/** Returns whether SQLite found the file itself damaged. */
export function isDamage(error: unknown): boolean {
  return error instanceof SqliteError && /^SQLITE_(CORRUPT|NOTADB)/.test(error.code);
}

/** If this file exists, the memory file is copied to a new one the next time it is opened. */
export const damageMarker = (path: string) => `${path}.damaged`;

/**
 * Recreates all indexes if the file turns out to be damaged. Most of what is written belongs to
 * indexes, so they are usually what breaks. If that isn't enough, the next opening copies everything
 * that can be read.
 */
export function repairIndexesIfDamaged(db: MemoryDb): void {
  let isRenewed = false;
  repairWith(db, (error) => {
    if (!isDamage(error)) return false;
    if (!isRenewed) {
      isRenewed = true;
      try {
        renewIndexes(db);
        console.warn('[memory] The memory file was damaged, and its indexes were rebuilt');
        return true;
      } catch {
        // More than an index is damaged.
      }
    }
    writeFileSync(damageMarker(db.name), '');
    return false;
  });
}

const REMADE = `(type IN ('index', 'trigger') OR sql LIKE 'CREATE VIRTUAL%') AND sql IS NOT NULL`;

/** Dropping an index would read its pages. Instead, the file forgets them, and they stay unused. */
function renewIndexes(db: MemoryDb): void {
  db.unsafeMode(true);
  try {
    const renew = db.transaction(() => {
      const made = db.prepare<[], { sql: string }>(
        `SELECT sql FROM sqlite_schema WHERE ${REMADE} ORDER BY type = 'table' DESC`,
      );
      const statements = made.all().map(({ sql }) => sql);
      db.pragma('writable_schema = ON');
      db.exec(`DELETE FROM sqlite_schema WHERE ${REMADE} OR name GLOB '*_fts_*'`);
      db.pragma('writable_schema = RESET');
      for (const sql of statements) db.exec(sql);
      db.exec(`INSERT INTO seg_fts (seg_fts) VALUES ('rebuild')`);
    });
    renew.immediate();
  } finally {
    db.pragma('writable_schema = OFF');
    db.unsafeMode(false);
  }
}
