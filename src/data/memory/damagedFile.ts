import {
  closeSync,
  copyFileSync,
  existsSync,
  openSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { basename } from 'node:path';

import Database from 'better-sqlite3';

import { damageMarker, isDamage, repairIndexesIfDamaged } from './damagedIndex.ts';
import { type MemoryDb, openDatabase } from './database.ts';
import {
  keepTableList,
  type ListedTable,
  readTableList,
  type TableList,
  tableListPath,
  tablesOf,
} from './tableList.ts';

/**
 * Opens a memory file. If it is damaged, sets it aside, and copies everything that can be read to a new
 * file in its place.
 */
export function openOrRepairDatabase(path: string): MemoryDb {
  const db = openOrCopy(path);
  repairIndexesIfDamaged(db);
  keepTableList(db);
  return db;
}

function openOrCopy(path: string): MemoryDb {
  putInPlace(path);
  if (!isEmptied(path) && !existsSync(damageMarker(path))) {
    try {
      return openDatabase(path);
    } catch (error) {
      if (!isDamage(error) && hasValidHeader(path)) throw error;
    }
  }
  const rows = copyReadable(path);
  const kept = putInPlace(path);
  console.warn(
    `[memory] The memory file was damaged. ${rows} rows were recovered into a new one, and the old one is kept as ${kept}`,
  );
  return openDatabase(path);
}

/**
 * Returns whether the file had contents that are gone. SQLite deletes the write-ahead log of an empty
 * file, although it may contain the newest meetings. So a copy of the log is kept, which can be read.
 */
function isEmptied(path: string): boolean {
  const sizeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.size ?? 0;
  const hasLog = sizeOf(`${path}-wal`) > 0;
  if (sizeOf(path) > 0 || !(hasLog || existsSync(tableListPath(path)))) return false;
  if (hasLog) copyFileSync(`${path}-wal`, `${nameOfDamaged(path)}-wal`);
  writeFileSync(path, '');
  return true;
}

/** Complete, but not yet in the place of the damaged file. */
const copyOf = (path: string) => `${path}.rebuilt`;

/** Also completes what a killed process had started. Returns the damaged file's new name. */
function putInPlace(path: string): string | undefined {
  if (!existsSync(copyOf(path))) return undefined;
  const kept = nameOfDamaged(path);
  for (const part of ['-wal', '']) {
    if (existsSync(path + part)) renameSync(path + part, kept + part);
  }
  for (const rest of [`${path}-shm`, tableListPath(path), damageMarker(path)]) {
    rmSync(rest, { force: true });
  }
  renameSync(copyOf(path), path);
  return basename(kept);
}

/** Returns the first such name that isn't taken. */
function nameOfDamaged(path: string): string {
  return `${path}.damaged-${damagedFiles(path).length + 1}`;
}

function damagedFiles(path: string): string[] {
  const files: string[] = [];
  for (let number = 1; ; number += 1) {
    const file = `${path}.damaged-${number}`;
    if (!existsSync(file)) return files;
    files.push(file);
  }
}

/** Returns when a damaged file was last replaced, in epoch milliseconds, or undefined if none was. */
export function lastRepairedAt(path: string): number | undefined {
  const latest = damagedFiles(path).at(-1);
  // Renaming changes it.
  return latest === undefined ? undefined : statSync(latest).ctimeMs;
}

/** Copies the rows of all tables. Opening the copy adds the indexes. */
function copyReadable(path: string): number {
  const unfinished = `${path}.unfinished`;
  for (const part of ['', '-journal']) rmSync(unfinished + part, { force: true });
  const from = openReadable(path);
  const to = new Database(unfinished);
  let rows = 0;
  try {
    to.transaction(() => {
      to.pragma(`user_version = ${Number(from.pragma('user_version', { simple: true }))}`);
      for (const { name, sql } of tablesOf(from)) {
        to.exec(sql);
        rows += copyRows(from, to, name);
      }
    })();
  } finally {
    to.close();
    from.close();
  }
  renameSync(unfinished, copyOf(path));
  return rows;
}

/** Where the header stores how many pages there are, and which are free. Zeros mean unknown. */
const SIZES = [28, 40] as const;
const HEAD = [0, 100] as const;
const FIRST_PAGE = [0, 4096] as const;

/**
 * Opens the damaged file. If its list of tables isn't complete, the one next to the file replaces it.
 * Without that, there is another way: the header is the same in every memory file, except for numbers
 * that SQLite can do without, and the whole first page is the same in all files of one version. So it
 * can be replaced with that of a new file.
 */
function openReadable(path: string): MemoryDb {
  let list = readTableList(path);
  for (const [from, to] of [hasValidHeader(path) ? SIZES : HEAD, HEAD, FIRST_PAGE]) {
    overwrite(path, from, newFirstPage().subarray(from, to));
    const db = openUnchecked(path);
    if (countTables(db) >= (list?.tables.length ?? 1)) return db;
    // Also moves to the file what only its log contains.
    db.close();
    if (list && isListOf(path, list)) return openWithList(path, list);
    list = undefined;
  }
  return new Database(':memory:');
}

function openUnchecked(path: string): MemoryDb {
  const db = new Database(path);
  db.unsafeMode(true);
  return db;
}

function countTables(db: MemoryDb): number {
  try {
    // Ignores errors in the list of tables.
    db.pragma('writable_schema = ON');
    return tablesOf(db).length;
  } catch (error) {
    if (!(error instanceof Database.SqliteError)) throw error;
    return 0;
  }
}

function isListOf(path: string, { mark, tables }: TableList): boolean {
  const [, pageSize] = FIRST_PAGE;
  const marked = tables.find(({ name }) => name === 'file_mark');
  return (
    marked !== undefined &&
    readPart(path, (marked.rootpage - 1) * pageSize, pageSize).includes(mark)
  );
}

function openWithList(path: string, { tables, userVersion }: TableList): MemoryDb {
  // If this is interrupted, the file looks like a new one.
  writeFileSync(damageMarker(path), '');
  overwrite(path, 0, firstPageWithoutTables());
  const db = openUnchecked(path);
  try {
    db.pragma('writable_schema = ON');
    const add = db.prepare<ListedTable>(
      `INSERT INTO sqlite_schema (type, name, tbl_name, rootpage, sql)
       VALUES ('table', @name, @name, @rootpage, @sql)`,
    );
    db.transaction(() => {
      for (const table of tables) add.run(table);
    })();
    db.pragma('writable_schema = RESET');
    db.pragma(`user_version = ${userVersion}`);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

function readPart(path: string, start: number, length: number): Buffer {
  const part = Buffer.alloc(length);
  const file = openSync(path, 'r');
  try {
    readSync(file, part, 0, length, start);
  } finally {
    closeSync(file);
  }
  return part;
}

function overwrite(path: string, start: number, bytes: Uint8Array): void {
  const file = openSync(path, 'r+');
  try {
    writeSync(file, bytes, 0, bytes.length, start);
  } finally {
    closeSync(file);
  }
}

function newFirstPage(): Buffer {
  return firstPageOf(openDatabase(':memory:'));
}

function firstPageWithoutTables(): Buffer {
  const db = new Database(':memory:');
  // Until something is written, the file is empty.
  db.pragma('user_version = 1');
  return firstPageOf(db);
}

function firstPageOf(db: MemoryDb): Buffer {
  const page = db.serialize().subarray(...FIRST_PAGE);
  db.close();
  // Says that the file has a write-ahead log.
  page.fill(2, 18, 20);
  page.fill(0, ...SIZES);
  return page;
}

/** The parts of the header that are the same in every memory file. */
const FIXED: readonly [from: number, to: number][] = [
  [0, 24],
  [44, 48],
  [52, 60],
  [64, 68],
];

function hasValidHeader(path: string): boolean {
  if (!existsSync(path) || statSync(path).size === 0) return true;
  const head = readPart(path, 0, HEAD[1]);
  const fresh = newFirstPage();
  return FIXED.every(([from, to]) => head.subarray(from, to).equals(fresh.subarray(from, to)));
}

/** Copies everything that can be read from a table, including what comes after a damaged part. */
function copyRows(from: MemoryDb, to: MemoryDb, table: string): number {
  const columns = from.pragma(`table_info("${table}")`) as { name: string }[];
  const names = columns.map(({ name }) => `"${name}"`).join(', ');
  const insert = to.prepare(
    `INSERT OR IGNORE INTO "${table}" (${names}) VALUES (${columns.map(() => '?').join(', ')})`,
  );
  const read = from
    .prepare<[number], unknown[]>(
      `SELECT rowid, ${names} FROM "${table}" WHERE rowid > ? ORDER BY rowid`,
    )
    .raw();
  const isReadableAfter = (row: number) => {
    try {
      read.get(row);
      return true;
    } catch (error) {
      if (!isDamage(error)) throw error;
      return false;
    }
  };

  let rows = 0;
  let last: number | undefined = 0;
  while (last !== undefined) {
    try {
      for (const [row, ...values] of read.iterate(last)) {
        rows += insert.run(...values).changes;
        // A damaged page may number its rows in any way, and lead back to earlier ones.
        const gap = Number(row) - last;
        if (gap > 0 && gap <= MAX_GAP_ROWS) last += gap;
      }
      return rows;
    } catch (error) {
      if (!isDamage(error)) throw error;
      last = nextReadableRow(last, isReadableAfter);
    }
  }
  return rows;
}

/** Far more rows than are ever deleted, or lost with one page, in sequence. */
const MAX_GAP_ROWS = 2 ** 24;

/** Returns the first row number after a damaged part from which rows can be read again. */
function nextReadableRow(
  last: number,
  isReadableAfter: (row: number) => boolean,
): number | undefined {
  let gap = 1;
  while (!isReadableAfter(last + gap)) {
    gap *= 2;
    if (gap > MAX_GAP_ROWS) return undefined;
  }
  let broken = last + Math.floor(gap / 2);
  let readable = last + gap;
  while (readable - broken > 1) {
    const middle = Math.floor((broken + readable) / 2);
    if (isReadableAfter(middle)) readable = middle;
    else broken = middle;
  }
  return readable;
}
