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

import { damageNote, isDamage, mendIndexes } from './damagedIndex.ts';
import { type MemoryDb, openDatabase } from './database.ts';

/**
 * Opens a memory file. One that is damaged is kept aside, and what can be read of it is in the new one
 * that opens in its place.
 */
export function openSoundDatabase(path: string): MemoryDb {
  const db = openOrCopy(path);
  mendIndexes(db);
  return db;
}

function openOrCopy(path: string): MemoryDb {
  putInPlace(path);
  if (!keepLogOfEmptied(path) && !existsSync(damageNote(path))) {
    try {
      return openDatabase(path);
    } catch (error) {
      if (!isDamage(error) && hasSoundHead(path)) throw error;
    }
  }
  const rows = copyReadable(path);
  const kept = putInPlace(path);
  rmSync(damageNote(path), { force: true });
  console.warn(
    `[memory] The memory file was damaged: what could be read of it, ${rows} rows, is in a new one, and the old one is kept as ${kept}`,
  );
  return openDatabase(path);
}

/**
 * SQLite deletes the write-ahead log of an empty file, where the newest meetings may stand. Gives whether
 * there is one: a copy is kept then, and what is in it can be read.
 */
function keepLogOfEmptied(path: string): boolean {
  const sizeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.size ?? 0;
  if (sizeOf(path) > 0 || sizeOf(`${path}-wal`) === 0) return false;
  copyFileSync(`${path}-wal`, `${nameOfDamaged(path)}-wal`);
  writeFileSync(path, '');
  return true;
}

/** Complete, and not yet in the place of the damaged file. */
const copyOf = (path: string) => `${path}.rebuilt`;

/** Also finishes what a process that was killed had begun. Gives the damaged file's new name. */
function putInPlace(path: string): string | undefined {
  if (!existsSync(copyOf(path))) return undefined;
  const kept = nameOfDamaged(path);
  for (const part of ['-wal', '']) {
    if (existsSync(path + part)) renameSync(path + part, kept + part);
  }
  rmSync(`${path}-shm`, { force: true });
  renameSync(copyOf(path), path);
  return basename(kept);
}

/** The first such name that is free. */
function nameOfDamaged(path: string): string {
  let number = 1;
  while (existsSync(`${path}.damaged-${number}`)) number += 1;
  return `${path}.damaged-${number}`;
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

function tablesOf(db: MemoryDb): { name: string; sql: string }[] {
  return db
    .prepare<[], { name: string; sql: string }>(
      `SELECT name, sql FROM sqlite_schema WHERE type = 'table' AND sql LIKE 'CREATE TABLE%'
         AND name NOT GLOB '*_fts_*' AND name NOT GLOB 'sqlite_*'`,
    )
    .all();
}

/** Where the head says how many pages there are, and which are free. Zeros stand for unknown. */
const SIZES = [28, 40] as const;
const HEAD = [0, 100] as const;
const FIRST_PAGE = [0, 4096] as const;

/**
 * Opens the damaged file. Its head is the same in every memory file, but for numbers that SQLite can do
 * without, and so is the whole first page in those of one build: a new file's takes the place of it.
 */
function openReadable(path: string): MemoryDb {
  for (const [from, to] of [hasSoundHead(path) ? SIZES : HEAD, HEAD, FIRST_PAGE]) {
    overwrite(path, from, newFirstPage().subarray(from, to));
    const db = new Database(path);
    try {
      db.unsafeMode(true);
      // What is wrong in the list of tables is passed over.
      db.pragma('writable_schema = ON');
      if (tablesOf(db).length > 0) return db;
    } catch (error) {
      if (!(error instanceof Database.SqliteError)) throw error;
    }
    db.close();
  }
  return new Database(':memory:');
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
  const db = openDatabase(':memory:');
  const page = db.serialize().subarray(...FIRST_PAGE);
  db.close();
  // It is read with its write-ahead log.
  page.fill(2, 18, 20);
  page.fill(0, ...SIZES);
  return page;
}

/** The parts of the head that are the same in every memory file. */
const FIXED: readonly [from: number, to: number][] = [
  [0, 24],
  [44, 48],
  [52, 60],
  [64, 68],
];

function hasSoundHead(path: string): boolean {
  if (!existsSync(path) || statSync(path).size === 0) return true;
  const head = Buffer.alloc(HEAD[1]);
  const file = openSync(path, 'r');
  readSync(file, head);
  closeSync(file);
  const fresh = newFirstPage();
  return FIXED.every(([from, to]) => head.subarray(from, to).equals(fresh.subarray(from, to)));
}

/** Copies what can be read of a table, also after a damaged place. */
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
        // A damaged page may number its rows anyhow, and lead back to earlier ones.
        const gap = Number(row) - last;
        if (gap > 0 && gap <= MAX_GAP_ROWS) last += gap;
      }
      return rows;
    } catch (error) {
      if (!isDamage(error)) throw error;
      last = nextSoundPlace(last, isReadableAfter);
    }
  }
  return rows;
}

/** Far more than are ever deleted, or lost with one page, in a row. */
const MAX_GAP_ROWS = 2 ** 24;

/** The first row number after a damaged place from which rows can be read again. */
function nextSoundPlace(
  last: number,
  isReadableAfter: (row: number) => boolean,
): number | undefined {
  let gap = 1;
  while (!isReadableAfter(last + gap)) {
    gap *= 2;
    if (gap > MAX_GAP_ROWS) return undefined;
  }
  let broken = last + Math.floor(gap / 2);
  let sound = last + gap;
  while (sound - broken > 1) {
    const middle = Math.floor((broken + sound) / 2);
    if (isReadableAfter(middle)) sound = middle;
    else broken = middle;
  }
  return sound;
}
