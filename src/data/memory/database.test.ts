/*
 * Tests openDatabase and migrate on real files in a temporary folder, and on in-memory databases
 * where nothing has to survive a close. Most cases bring a file into some earlier state with plain
 * SQL, open it through openDatabase, and query what came out. Small helpers reduce a database to
 * values that can be compared: the number of full-text matches, the list of schema objects, or the
 * list of columns. Where locking matters, a second connection to the same file plays the other
 * process.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import Database from 'better-sqlite3';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';

import { inTransaction } from '../../shared/sqlite.ts';
import { type MemoryDb, openDatabase } from './database.ts';
import { migrate } from './migrations.ts';

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'memory-database-'));
  path = join(folder, 'store.db');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const insertSegment = (db: MemoryDb, text: string) =>
  db
    .prepare(
      `INSERT INTO transcript_segments (meeting_id, text, timestamp, is_final) VALUES ('m', ?, '2026-01-01', 1)`,
    )
    .run(text);
/**
 * Asks the full-text index, not the table, so a missing or outdated entry changes the count. A
 * match needn't be the exact word: 'deploy' also finds 'deployed'.
 */
const found = (db: MemoryDb, word: string) =>
  db.prepare<[string]>('SELECT rowid FROM seg_fts WHERE seg_fts MATCH ?').all(word).length;
/**
 * Sorted by type and name, so two snapshots are equal whatever order the objects were created in.
 */
const objects = (db: MemoryDb) =>
  db.prepare(`SELECT type, name, sql FROM sqlite_master ORDER BY type, name`).all();

/**
 * Each table with the columns that it originally had, in the order in which they were added. Add new
 * tables at the end, and never change existing ones.
 */
const FIRST_TABLES = {
  memory_records:
    'id, record_type, user_id, seq, created_at, updated_at, tier, payload, synced DEFAULT 0',
  transcript_segments: `ord INTEGER PRIMARY KEY, meeting_id, text, speaker, channel, timestamp,
    is_final, confidence`,
  briefing_cache: 'key, user_id, draft, expires_at',
  surfacing_cards: 'user_id, card_id, meeting_id, payload, detail, created_at',
  card_changes: 'change INTEGER PRIMARY KEY, user_id, meeting_id',
  card_threads: 'user_id, card_id, seq, role, content, created_at',
  meeting_docs: 'doc_row INTEGER PRIMARY KEY, meeting_id, made_from',
  file_mark: 'mark',
  unlearnt_meetings: 'meeting_id, made_from',
};
/**
 * The type 'table' leaves out virtual tables and the shadow tables behind them. Sorting by s.rowid
 * and then c.cid keeps tables and columns in the order in which they are stored, so a comparison
 * also notices a column in a different place.
 */
const columns = (db: MemoryDb) =>
  db
    .prepare<[], { of: string; name: string }>(
      `SELECT s.name AS of, c.name FROM sqlite_schema s JOIN pragma_table_list t ON t.name = s.name
       JOIN pragma_table_info(s.name) c
       WHERE t.type = 'table' AND s.name NOT LIKE 'sqlite_%' ORDER BY s.rowid, c.cid`,
    )
    .all();

describe('openDatabase', () => {
  // The old file has user_version 0, so every migration runs on it. ALTER TABLE adds columns at
  // the end, so a new column must also come last in the schema, or the two lists differ.
  it('adds every column of a new file to a file from the first version', () => {
    const old = new Database(path);
    for (const [table, had] of Object.entries(FIRST_TABLES)) {
      old.exec(`CREATE TABLE ${table} (${had})`);
    }
    old.close();
    const [older, fresh] = [openDatabase(path), openDatabase(':memory:')];
    expect(columns(older)).toEqual(columns(fresh));
    // A table that is missing from FIRST_TABLES would be created from the schema in both files,
    // and the comparison above would pass without testing its migrations. This makes such a table
    // fail.
    expect(new Set(Object.keys(FIRST_TABLES))).toEqual(
      new Set(columns(fresh).map((column) => column.of)),
    );
    older.close();
    fresh.close();
  });

  it('keeps the index of segments up to date with each write', () => {
    const db = openDatabase(':memory:');
    insertSegment(db, 'they deployed twice');
    expect([found(db, 'deploy'), found(db, 'budget')]).toEqual([1, 0]);
    // A write that leaves the text alone must neither remove the entry nor add a second one.
    db.exec(`UPDATE transcript_segments SET is_final = 0`);
    expect(found(db, 'deploy')).toBe(1);
    db.exec(`UPDATE transcript_segments SET text = 'the budget'`);
    expect([found(db, 'deploy'), found(db, 'budget')]).toEqual([0, 1]);
    db.exec(`DELETE FROM transcript_segments`);
    expect(found(db, 'budget')).toBe(0);
  });

  // The schema is executed at every opening, not only the first, so a second run must leave all
  // objects as they were.
  it('changes nothing in a file that it created itself', () => {
    const first = openDatabase(path);
    insertSegment(first, 'hello');
    const before = objects(first);
    first.close();
    const second = openDatabase(path);
    expect(objects(second)).toEqual(before);
    expect(second.pragma('journal_mode', { simple: true })).toBe('wal');
    expect(found(second, 'hello')).toBe(1);
    second.close();
  });

  it('upgrades a file from an earlier version, with its rows in place and searchable', () => {
    const old = new Database(path);
    old.exec(`
      CREATE TABLE transcript_segments (
        ord INTEGER PRIMARY KEY AUTOINCREMENT, meeting_id TEXT NOT NULL, text TEXT NOT NULL,
        speaker TEXT, channel TEXT, timestamp TEXT NOT NULL, is_final INTEGER NOT NULL, confidence REAL);
      INSERT INTO transcript_segments (meeting_id, text, timestamp, is_final)
        VALUES ('m', 'we postponed the release', '2026-01-01', 1);
      CREATE TABLE voiceprint_person (id TEXT);
      INSERT INTO voiceprint_person VALUES ('v1');`);
    old.close();
    openDatabase(path).close();
    const damaged = new Database(path);
    // Makes the next opening run every migration again, on tables that already have the changes,
    // so each of them must tolerate that.
    damaged.pragma('user_version = 0');
    damaged.close();
    const db = openDatabase(path);
    expect(found(db, 'release')).toBe(1);
    // The old table had no such column, so a row from before the upgrade has null there.
    expect(db.prepare('SELECT window_ms FROM transcript_segments').all()).toEqual([
      { window_ms: null },
    ]);
    expect(db.prepare('SELECT id FROM voiceprint_person').all()).toEqual([{ id: 'v1' }]);
    expect(db.prepare('SELECT count(*) AS n FROM memory_records').get()).toEqual({ n: 0 });
    db.close();
  });

  it('completes an index that was interrupted, whatever has been written or deleted since', () => {
    const first = openDatabase(path);
    for (const text of ['the oldest', 'the release', 'deleted']) insertSegment(first, text);
    // Empties the index but leaves the segments. Only 'the budget', the fourth segment, is indexed
    // after that, so the lowest indexed number is 4 while the lowest segment is 1. That difference
    // makes the next opening rebuild the index.
    first.exec(`INSERT INTO seg_fts (seg_fts) VALUES ('delete-all')`);
    insertSegment(first, 'the budget');
    first.exec(`DELETE FROM transcript_segments WHERE text = 'deleted'`);
    first.close();
    const db = openDatabase(path);
    expect(['oldest', 'release', 'budget', 'deleted'].map((word) => found(db, word))).toEqual([
      1, 1, 1, 0,
    ]);
    db.close();
  });

  // The targets are functions because this table is built before beforeEach has set the folder.
  // The second one is this test file itself.
  it.each([
    ['a folder that does not exist', () => join(folder, 'missing', 'store.db')],
    ['a file that isn’t a database', () => import.meta.filename],
  ])('throws for %s', (_, target) => {
    expect(() => openDatabase(target())).toThrow();
  });
});

it('lets no other process write between a read and the write that depends on it', () => {
  const db = openDatabase(path);
  const other = openDatabase(path);
  // The lock is held by this same thread, so waiting for it could never succeed and would only
  // delay the error.
  other.pragma('busy_timeout = 0');
  inTransaction(db, () => {
    // Only a read has happened when the other connection is refused, so the write lock must be
    // taken at the start of the transaction. If it were taken at the first write, the other insert
    // would get in between.
    expect(found(db, 'hello')).toBe(0);
    expect(() => insertSegment(other, 'hello')).toThrow('locked');
    insertSegment(db, 'hello');
  });
  insertSegment(other, 'hello');
  expect(found(db, 'hello')).toBe(2);
  db.close();
  other.close();
});

describe('migrate', () => {
  it('skips a new file, whose schema has every change, and upgrades an older one', () => {
    // Adding a column that exists throws, so this fails if it runs on a new file, whose schema has
    // the column, or a second time on the old one.
    const addTier = (db: MemoryDb) => {
      db.exec(`ALTER TABLE memory_records ADD COLUMN tier TEXT NOT NULL DEFAULT 'eager'`);
    };
    const older = new Database(path);
    older.exec(`CREATE TABLE memory_records (
      id TEXT PRIMARY KEY, record_type TEXT, user_id TEXT, seq INTEGER, created_at TEXT,
      updated_at TEXT, payload TEXT, synced INTEGER);
      INSERT INTO memory_records (id, seq) VALUES ('kept', 1);`);
    older.close();
    // The older file is opened twice: first to be upgraded, then to show that version 1 keeps the
    // migration from running again.
    for (const file of [path, join(folder, 'new.db'), path]) {
      const db = openDatabase(file, [addTier]);
      expect(db.pragma('user_version', { simple: true })).toBe(1);
      expect(db.prepare('SELECT id, tier FROM memory_records').all()).toEqual(
        file === path ? [{ id: 'kept', tier: 'eager' }] : [],
      );
      db.close();
    }
  });

  it('runs each migration once, and leaves no trace of one that fails', () => {
    const db = openDatabase(path);
    insertSegment(db, 'kept');
    const start = db.pragma('user_version', { simple: true }) as number;
    // Migrations are counted by position, so these stand in for the ones that the file already
    // has. With a start of 3, rename would be the fourth and the only one to run.
    const earlier = Array.from({ length: start }, () => () => undefined);
    const rename = (step: MemoryDb) =>
      step.exec(`UPDATE transcript_segments SET text = text || '!'`);
    const fail = (step: MemoryDb) => {
      step.exec(`DELETE FROM transcript_segments`);
      throw new Error('half way');
    };
    migrate(db, [...earlier, rename]);
    expect(() => migrate(db, [...earlier, rename, fail])).toThrow('half way');
    migrate(db, [...earlier, rename]);
    // A single '!' shows that rename ran in just one of the three calls, and the row's presence
    // that the failed deletion was rolled back.
    expect(db.prepare('SELECT text FROM transcript_segments').all()).toEqual([{ text: 'kept!' }]);
    db.close();
  });
});
