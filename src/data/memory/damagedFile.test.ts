/*
 * Damages real SQLite files and checks how much `openOrRepairDatabase` brings back. `fill` writes
 * a known number of lines and records and returns which pages belong to which table or index;
 * `overwrite` then destroys chosen bytes of the closed file, and the next opening has to cope with
 * them. The tests go on to files of which only the log is left and to a replacement that was
 * interrupted. Each test has its own folder, because a repair leaves further files beside the
 * database, and a spy on `console.warn` shows how often one took place.
 */
import {
  closeSync,
  copyFileSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import Database from 'better-sqlite3';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { createVoiceprintStore } from '../../agent/speaker/voiceprintStore.ts';
import { lastRepairedAt, openOrRepairDatabase } from './damagedFile.ts';
import type { MemoryDb } from './database.ts';
import { createLocalStore } from './localStore.ts';
import { searchSegments } from './search.ts';
import { createTranscriptStore } from './transcriptStore.ts';

/**
 * The default page size of SQLite, in bytes. The offsets below are right only for files that use
 * it.
 */
const PAGE = 4096;
const LINES = 400;

let folder: string;
let path: string;
let warn: ReturnType<typeof vi.spyOn>;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'memory-damaged-'));
  path = join(folder, 'store.db');
  warn = vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  warn.mockRestore();
  rmSync(folder, { recursive: true, force: true });
});

const line = (text: string) => ({ text, timestamp: '2026-01-01', isFinal: true });
const linesOf = async (db: MemoryDb) =>
  (await createTranscriptStore(db).getFinalSegments('m')).map(({ text }) => text);
const append = (db: MemoryDb, text: string) => createTranscriptStore(db).append('m', [line(text)]);

/** Fills the file, and returns the pages of each of its parts by name. */
async function fill(): Promise<Map<string, number[]>> {
  const db = openOrRepairDatabase(path);
  // At over 270 bytes each, 400 lines fill more than 100 KB and so many pages, which the test that
  // destroys the second and fourth of them needs.
  const lines = Array.from({ length: LINES }, (_, n) => line(`line${n} ${'and more '.repeat(30)}`));
  await createTranscriptStore(db).append('m', lines);
  const log = createLocalStore(db);
  for (let n = 0; n < 100; n += 1) {
    log.append({ recordType: 'note', userId: 'u', payload: 'x'.repeat(500) });
  }
  const pages = new Map<string, number[]>();
  // `dbstat` lists the pages of each table and index. Leaf pages are the ones that hold a table's
  // rows.
  const rows = db
    .prepare<[], { name: string; page: number }>(
      `SELECT name, pageno AS page FROM dbstat WHERE pagetype = 'leaf' ORDER BY pageno`,
    )
    .all();
  for (const { name, page } of rows) pages.set(name, [...(pages.get(name) ?? []), page]);
  // Closing the last connection moves the log into the main file. Pages left in the log could
  // otherwise hide the damage.
  db.close();
  return pages;
}

function overwrite(start: number, length: number): void {
  // The mode `r+` writes in place, so the file keeps its length and its other pages.
  const file = openSync(path, 'r+');
  writeSync(file, Buffer.alloc(length, 0xee), 0, length, start);
  closeSync(file);
}

test.each(['seg_fts_data', 'seg_fts_idx', 'idx_segments_meeting', 'idx_records_synced'])(
  'with a damaged %s, the next line is stored, and all lines can be found',
  async (index) => {
    const pages = await fill();
    // Pages are numbered from 1, so page 3 starts at byte 2 × 4096 = 8192.
    for (const page of pages.get(index)!) overwrite((page - 1) * PAGE, PAGE);
    let db = openOrRepairDatabase(path);
    await append(db, 'a zebra');
    // Lines and records are both written, so that the test reaches the index of the records as
    // well as those of the lines.
    createLocalStore(db).append({ recordType: 'note', userId: 'u' });
    expect(await linesOf(db)).toHaveLength(LINES + 1);
    // `line7` must find one line only, without `line70` to `line79`.
    expect(['zebra', 'line7'].map((word) => searchSegments(db, word).length)).toEqual([1, 1]);
    db.close();
    db = openOrRepairDatabase(path);
    expect(createLocalStore(db).count().total).toBe(101);
    // The file was opened twice after the damage but reported once, so the second opening found
    // nothing left to repair.
    expect(warn).toHaveBeenCalledTimes(1);
    db.close();
  },
);

// An SQLite file starts with a 16-byte signature, which is part of a 100-byte header. The rest of
// the first page belongs to the list of tables, so the last case loses that too.
test.each([
  ['first bytes', 16],
  ['head', 100],
  ['first page', PAGE],
])('a file that has lost its %s opens with all its rows', async (_, length) => {
  await fill();
  expect(lastRepairedAt(path)).toBeUndefined();
  overwrite(0, length);
  const db = openOrRepairDatabase(path);
  expect(Date.now() - lastRepairedAt(path)!).toBeLessThan(60_000);
  expect(await linesOf(db)).toHaveLength(LINES);
  expect(searchSegments(db, 'line7')).toHaveLength(1);
  expect(createLocalStore(db).count().total).toBe(100);
  expect(db.pragma('integrity_check', { simple: true })).toBe('ok');
  expect(warn.mock.calls).toEqual([[expect.stringContaining('store.db.damaged-1')]]);
  db.close();
});

test.each([
  ['first page', 1],
  ['whole list of tables', Infinity],
])(
  'a file from an earlier version that has lost its %s opens with its voices and meetings',
  async (_, count) => {
    // Created without `openOrRepairDatabase`, so that the file has only this one table, with its
    // own order of columns.
    const old = new Database(path);
    old.exec(`CREATE TABLE transcript_segments (ord INTEGER PRIMARY KEY AUTOINCREMENT, meeting_id,
                text, speaker, channel, timestamp, is_final, confidence);
              INSERT INTO transcript_segments (meeting_id, text, timestamp, is_final)
                VALUES ('m', 'said long ago', '2026-01-01', 1)`);
    old.close();
    const killed = openOrRepairDatabase(path);
    createVoiceprintStore(killed);
    killed.exec(`INSERT INTO voiceprint_declined VALUES ('u', 'Priya', '2026-01-01')`);
    // The list of tables can take up several pages. The first case destroys only page 1, the
    // second every page found here.
    const listed = killed
      .prepare<[], { page: number }>(
        `SELECT pageno AS page FROM dbstat WHERE name = 'sqlite_schema' ORDER BY pageno`,
      )
      .all();
    killed.close();
    for (const { page } of listed.slice(0, count)) overwrite((page - 1) * PAGE, PAGE);

    const db = openOrRepairDatabase(path);
    expect(await linesOf(db)).toEqual(['said long ago']);
    expect(db.prepare('SELECT name FROM voiceprint_declined').all()).toEqual([{ name: 'Priya' }]);
    // The file beside the database may describe the tables, but must not contain anything from
    // their rows.
    expect(readFileSync(`${path}.tables`, 'utf8')).not.toMatch(/said|Priya/);
    db.close();
  },
);

test('the list of another file’s tables isn’t used', async () => {
  const other = join(folder, 'other.db');
  const odd = new Database(other);
  // This table takes a page before the usual ones are created, so the same tables start on other
  // pages than in the file under test.
  odd.exec('CREATE TABLE first (moves_all_others)');
  odd.close();
  openOrRepairDatabase(other).close();
  await fill();
  copyFileSync(`${other}.tables`, `${path}.tables`);
  overwrite(0, PAGE);
  const db = openOrRepairDatabase(path);
  expect(await linesOf(db)).toHaveLength(LINES);
  db.close();
});

test('a damaged page loses only its own rows, from the next start on', async () => {
  const pages = await fill();
  // The third page stays intact between two destroyed ones, so the repair has to go on after each
  // gap.
  const [, second, , fourth] = pages.get('transcript_segments')!;
  for (const page of [second!, fourth!]) overwrite((page - 1) * PAGE, PAGE);
  const damaged = openOrRepairDatabase(path);
  // Damage to rows isn't noticed on opening, only on reading. The repair follows when the file is
  // opened again.
  await expect(linesOf(damaged)).rejects.toThrow('malformed');
  damaged.close();

  const db = openOrRepairDatabase(path);
  const left = await linesOf(db);
  // At least 321 of the 400 lines must survive, and the next check shows that the very last is
  // among them.
  expect(left.length).toBeGreaterThan(LINES * 0.8);
  expect(left.at(-1)).toMatch(/^line399 /);
  await append(db, 'next');
  expect(await linesOf(db)).toHaveLength(left.length + 1);
  db.close();
  // The damaged original is kept, and no unfinished replacement or log remains.
  expect(readdirSync(folder)).toEqual(['store.db', 'store.db.damaged-1', 'store.db.tables']);
});

test.each(['emptied', 'gone'])(
  'with the file %s, everything that only its log contains is restored',
  async (how) => {
    const killed = openOrRepairDatabase(path);
    await append(killed, 'the newest line');
    // Read while the connection is open, because closing it merges the log into the database and
    // deletes it.
    const log = readFileSync(`${path}-wal`);
    killed.close();
    if (how === 'gone') rmSync(path);
    else truncateSync(path);
    writeFileSync(`${path}-wal`, log);

    const db = openOrRepairDatabase(path);
    expect(await linesOf(db)).toEqual(['the newest line']);
    // The log is also kept byte for byte beside the damaged file.
    expect(readFileSync(`${path}.damaged-1-wal`).equals(log)).toBe(true);
    expect(warn).toHaveBeenCalledTimes(1);
    db.close();
  },
);

test('a replacement that a killed process had started is completed', async () => {
  await fill();
  // Recreates the moment when the old file is already gone and the finished replacement doesn't
  // have its name yet. Opening must use that replacement and not start an empty database.
  renameSync(path, `${path}.rebuilt`);
  const db = openOrRepairDatabase(path);
  expect(await linesOf(db)).toHaveLength(LINES);
  db.close();
});
