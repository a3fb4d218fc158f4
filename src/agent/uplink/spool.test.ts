/*
 * Checks the spool against real SQLite files in a new folder for each test, in two of them
 * together with the collector that fills it. To show what survives a restart, a test closes one
 * spool and opens another on the same folder, so that events, cursors and the device id can only
 * come from the file. Failures are caused on disk, by a trigger, overwritten bytes or a file in
 * place of a folder. The spool must then report them through its return values and not throw.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import Database from 'better-sqlite3';
import { beforeEach, expect, test, vi } from 'vitest';

import { newTestFolder } from '../../shared/testFolder.ts';
import { createCollector } from './collector.ts';
import { createSpool, type Spool } from './spool.ts';

let dir: string;
beforeEach(() => {
  dir = newTestFolder();
});

/**
 * The number is both the id and the time, so events can arrive in a different order from that of
 * their times.
 */
const eventOf = (n: number, pad = '') => ({ kind: 'moment_flag', eventId: `e${n}`, ts: n, pad });
const idsIn = (spool: Spool, afterSeq?: number) =>
  spool.getPending(1000, afterSeq).map(({ event }) => event.eventId);

test('events wait in order of arrival, across restarts, and each only once', () => {
  const first = createSpool(dir);
  const deviceId = first.deviceId();
  first.collect('a', [eventOf(3), eventOf(1)], 10);
  first.collect('a', [eventOf(1), eventOf(2)], 20);
  first.ack(['e2', 'e3']);
  first.close();
  expect([first.isOpen, idsIn(first), first.collect('a', [eventOf(9)], 30)]).toEqual([
    false,
    [],
    false,
  ]);

  const second = createSpool(dir);
  second.collect('b', [eventOf(4), eventOf(5)], 5);
  expect(idsIn(second)).toEqual(['e1', 'e4', 'e5']);
  // Three events wait, so a cap of 2 removes the one that arrived first, e1. Expiry goes by `ts`
  // and spares the limit itself: `expire(5)` removes e4 and keeps e5.
  expect(second.trimToCap(2)).toBe(1);
  expect(second.expire(5)).toBe(1);
  expect(idsIn(second)).toEqual(['e5']);
  expect(second.deviceId()).toBe(deviceId);
  expect(['a', 'b', 'c'].map(second.getCursorOrNull)).toEqual([20, 5, undefined]);
  second.close();
});

test('without free space, neither the events nor their cursor are stored; later, both are', async () => {
  const spool = createSpool(dir);
  spool.collect('a', [], 1);
  // SQLite reports the same error as for a full disk.
  const db = new Database(join(dir, 'spool.db'));
  const lines = Array.from({ length: 600 }, (_, n) => JSON.stringify(eventOf(n, 'x'.repeat(500))));
  const eventFile = join(dir, 'events');
  writeFileSync(eventFile, `${lines.join('\n')}\n`);
  const collector = createCollector({
    spool,
    eventFile,
    interactionsFolder: join(dir, 'none'),
    appVersion: undefined,
    mayUploadQuestion: () => false,
  });
  db.exec(`CREATE TRIGGER full BEFORE INSERT ON telemetry_spool WHEN new.ts >= 400
           BEGIN SELECT raise(ABORT, 'full'); END`);
  // A slice ends after 100 of these lines, so events 0 to 399 fill four transactions. The fifth
  // fails at its first event and takes its cursor with it, so the next run continues with event
  // 400.
  expect(await collector.collectOnce()).toBe(400);
  db.exec('DROP TRIGGER full');
  db.close();
  expect(await collector.collectOnce()).toBe(200);
  expect(spool.getPending(1000)).toHaveLength(600);
  spool.close();
});

test('a damaged file is set aside and replaced, at the start and later', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  writeFileSync(join(dir, 'spool.db'), 'not a database, but long enough to look like something');
  const spool = createSpool(dir);
  expect(spool.collect('a', [eventOf(1)], 1)).toBe(true);
  spool.close();

  const broken = createSpool(dir);
  const deviceId = broken.deviceId();
  for (let n = 0; n < 300; n += 1) broken.collect('a', [eventOf(n, 'x'.repeat(2000))], n);
  broken.close();
  const path = join(dir, 'spool.db');
  const bytes = readFileSync(path);
  // The padding alone takes 600,000 bytes, so most rows are overwritten, while the start of the
  // file, with the device id, stays readable.
  writeFileSync(path, bytes.fill(7, 40_000));
  const repaired = createSpool(dir);
  // Reading runs into the damage. The call itself returns nothing, but it replaces the file, so
  // the next one can store again.
  repaired.getPending(1000);
  expect(repaired.collect('a', [eventOf(7)], 7)).toBe(true);
  expect(idsIn(repaired)).toEqual(['e7']);
  expect(repaired.deviceId()).toBe(deviceId);
  expect(existsSync(`${path}.damaged`)).toBe(true);
  expect(warn).toHaveBeenCalledTimes(2);
  warn.mockRestore();
  repaired.close();
});

test('if no file can be created, nothing is read', async () => {
  writeFileSync(join(dir, 'file'), '');
  // A file stands where the folder should be, so `mkdirSync` throws and the spool stays closed.
  const spool = createSpool(join(dir, 'file'));
  const eventFile = join(dir, 'events');
  writeFileSync(eventFile, `${JSON.stringify(eventOf(1))}\n`);
  const collector = createCollector({
    spool,
    eventFile,
    interactionsFolder: dir,
    appVersion: undefined,
    mayUploadQuestion: () => true,
  });
  expect(await collector.collectOnce()).toBe(0);
  expect([spool.isOpen, spool.getPending(5), spool.expire(9), spool.deviceId()]).toEqual([
    false,
    [],
    0,
    expect.any(String),
  ]);
  expect(readdirSync(dir).toSorted()).toEqual(['events', 'file']);
});
