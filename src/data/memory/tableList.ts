import { randomUUID } from 'node:crypto';
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';

import { errorText } from '../../shared/errors.ts';
import { parseJson } from '../../shared/input.ts';
import type { MemoryDb } from './database.ts';

/** Where the tables of a memory file are. Contains nothing that is stored in them. */
export interface TableList {
  /** Also stored in the file's table `file_mark`, so that the list is never used for another file. */
  readonly mark: string;
  readonly userVersion: number;
  readonly tables: readonly ListedTable[];
}

export interface ListedTable {
  readonly name: string;
  readonly sql: string;
  /** The page from which all of its rows are found. */
  readonly rootpage: number;
}

export const tableListPath = (path: string) => `${path}.tables`;

/**
 * Keeps a copy of the list of tables next to the file. Call this after anything that may add a table.
 * SQLite's own list takes up a few pages, and if one of them is damaged, it no longer finds whole
 * tables.
 */
export function keepTableList(db: MemoryDb): void {
  if (db.memory) return;
  const path = tableListPath(db.name);
  try {
    const tables = tablesOf(db);
    // The developers' tools keep voices in files of their own.
    if (!tables.some(({ name }) => name === 'file_mark')) return;
    const userVersion = db.pragma('user_version', { simple: true }) as number;
    const mark = db.prepare('SELECT mark FROM file_mark').pluck().get();
    if (JSON.stringify({ mark, userVersion, tables }) === readIfThere(path)) return;

    // An outdated list would be worse than none.
    rmSync(path, { force: true });
    const next: TableList = { mark: randomUUID(), userVersion, tables };
    writeFileSync(`${path}.tmp`, JSON.stringify(next), { mode: 0o600, flush: true });
    db.prepare('REPLACE INTO file_mark (rowid, mark) VALUES (1, ?)').run(next.mark);
    renameSync(`${path}.tmp`, path);
  } catch (error) {
    // The next start tries again.
    console.warn('[memory] The list of tables could not be copied:', errorText(error));
  }
}

export function readTableList(path: string): TableList | undefined {
  return parseJson(readIfThere(tableListPath(path))) as TableList | undefined;
}

function readIfThere(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}

/** Returns the tables that can't be made from others. */
export function tablesOf(db: MemoryDb): ListedTable[] {
  return db
    .prepare<[], ListedTable>(
      `SELECT name, sql, rootpage FROM sqlite_schema WHERE type = 'table' AND sql LIKE 'CREATE TABLE%'
         AND name NOT GLOB '*_fts_*' AND name NOT GLOB 'sqlite_*'`,
    )
    .all();
}
