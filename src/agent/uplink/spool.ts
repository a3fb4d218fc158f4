import { randomUUID } from 'node:crypto';
import { join } from 'node:path';

import type { Database } from 'better-sqlite3';

import { inTransaction, prepared } from '../../shared/sqlite.ts';
import { isDamaged, openSpoolFile, replaceSpoolFile } from './spoolFile.ts';
import type { WireEvent } from './wireEvent.ts';

/** A waiting event. Later ones have higher numbers. */
export interface PendingEvent {
  readonly seq: number;
  readonly event: WireEvent;
}

/**
 * Events waiting for the back end to acknowledge them, and how far their sources have been read.
 * Nothing here throws: an operation that fails has no effect and returns nothing.
 */
export interface Spool {
  /** If there is nowhere to store events, there is no point in reading them. */
  readonly isOpen: boolean;
  /** Stores part of a source together with the cursor after it. Returns false if neither was stored. */
  collect(source: string, events: readonly WireEvent[], cursor: number): boolean;
  /** Returns the oldest events after `afterSeq`. */
  getPending(limit: number, afterSeq?: number): PendingEvent[];
  /** Removes these events. Returns true unless that failed. */
  ack(eventIds: readonly string[]): boolean;
  /** Removes events from before that time, up to a limit per call. Returns how many. */
  expire(beforeMs: number): number;
  /** Removes the oldest events beyond this number, up to a limit per call. Returns how many. */
  trimToCap(max: number): number;
  /** A random id. One that belongs to the machine would link accounts and survive a reinstallation. */
  deviceId(): string;
  getCursorOrNull(source: string): number | undefined;
  getMeta(key: string): string | undefined;
  setMeta(key: string, value: string): void;
  close(): void;
}

/** Removing thousands of rows in one statement would block the program. */
const REMOVED_AT_ONCE = 500;

export function createSpool(dir: string): Spool {
  const path = join(dir, 'spool.db');
  let db: Database | undefined;
  /** Includes deleted rows, so that a later row never gets a lower number. */
  let lastSeq = 0;

  const open = (openFile: (path: string) => Database): void => {
    try {
      db = openFile(path);
      lastSeq = Math.max(lastSeq, highestSeq(db));
    } catch {
      db = undefined;
    }
  };
  /** Returns `otherwise` if the work fails. */
  const attempt = <Result>(otherwise: Result, work: (db: Database) => Result): Result => {
    if (!db) return otherwise;
    try {
      return work(db);
    } catch (error) {
      if (isDamaged(error)) {
        db.close();
        open(replaceSpoolFile);
      }
      return otherwise;
    }
  };
  open(openSpoolFile);

  return {
    get isOpen() {
      return db !== undefined;
    },
    collect: (source, events, cursor) =>
      attempt(false, (db) => {
        inTransaction(db, () => {
          for (const event of events) insertEvent(db, (lastSeq += 1), event);
          writeMeta(db, cursorKey(source), String(cursor));
        });
        return true;
      }),
    getPending: (limit, afterSeq = 0) => attempt([], (db) => readPending(db, limit, afterSeq)),
    ack: (eventIds) =>
      attempt(false, (db) => {
        const remove = prepared(db, 'DELETE FROM telemetry_spool WHERE event_id = ?');
        inTransaction(db, () => eventIds.forEach((id) => remove.run(id)));
        return true;
      }),
    expire: (beforeMs) => attempt(0, (db) => removeOlder(db, beforeMs)),
    trimToCap: (max) => attempt(0, (db) => removeAbove(db, max)),
    deviceId() {
      const stored = attempt(undefined, (db) => readMeta(db, 'deviceId'));
      const id = stored ?? randomUUID();
      if (!stored) attempt(undefined, (db) => writeMeta(db, 'deviceId', id));
      return id;
    },
    getCursorOrNull(source) {
      const cursor = Number(attempt(undefined, (db) => readMeta(db, cursorKey(source))));
      return cursor >= 0 ? cursor : undefined;
    },
    getMeta: (key) => attempt(undefined, (db) => readMeta(db, key)),
    setMeta: (key, value) => attempt(undefined, (db) => writeMeta(db, key, value)),
    close() {
      attempt(undefined, (db) => void db.close());
      db = undefined;
    },
  };
}

const cursorKey = (source: string): string => `cursor:${source}`;

function highestSeq(db: Database): number {
  const sql = 'SELECT max(seq) AS seq FROM telemetry_spool';
  return prepared<[], { seq: number | null }>(db, sql).get()?.seq ?? 0;
}

/** An event that is already waiting keeps its place. */
function insertEvent(db: Database, seq: number, event: WireEvent): void {
  prepared(
    db,
    'INSERT OR IGNORE INTO telemetry_spool (event_id, seq, kind, ts, body) VALUES (?, ?, ?, ?, ?)',
  ).run(event.eventId, seq, event.kind, event.ts, JSON.stringify(event));
}

function readPending(db: Database, limit: number, afterSeq: number): PendingEvent[] {
  return prepared<[number, number], { seq: number; body: string }>(
    db,
    'SELECT seq, body FROM telemetry_spool WHERE seq > ? ORDER BY seq LIMIT ?',
  )
    .all(afterSeq, limit)
    .map(({ seq, body }) => ({ seq, event: JSON.parse(body) as WireEvent }));
}

function removeOlder(db: Database, beforeMs: number): number {
  return prepared<[number, number]>(
    db,
    `DELETE FROM telemetry_spool WHERE rowid IN
       (SELECT rowid FROM telemetry_spool WHERE ts < ? ORDER BY ts LIMIT ?)`,
  ).run(beforeMs, REMOVED_AT_ONCE).changes;
}

function removeAbove(db: Database, max: number): number {
  return prepared<[number, number]>(
    db,
    `DELETE FROM telemetry_spool WHERE rowid IN
       (SELECT rowid FROM telemetry_spool
        WHERE seq <= (SELECT seq FROM telemetry_spool ORDER BY seq DESC LIMIT 1 OFFSET ?)
        ORDER BY seq LIMIT ?)`,
  ).run(max, REMOVED_AT_ONCE).changes;
}

function readMeta(db: Database, key: string): string | undefined {
  const sql = 'SELECT value FROM telemetry_meta WHERE key = ?';
  return prepared<[string], { value: string }>(db, sql).get(key)?.value;
}

function writeMeta(db: Database, key: string, value: string): void {
  const sql = 'INSERT OR REPLACE INTO telemetry_meta (key, value) VALUES (?, ?)';
  prepared(db, sql).run(key, value);
}
