/*
 * Tests the record log of a local store on in-memory databases: how records are numbered, read
 * back, marked as synced and given ids. The clock and the id generator are passed in where a test
 * needs fixed values. Plain SQL through store.db creates states that append wouldn't, such as a
 * jump in the numbers or a payload that is cut off.
 */
import Database from 'better-sqlite3';
import { describe, expect, it } from 'vitest';

import { openDatabase } from './database.ts';
import { createLocalStore } from './localStore.ts';

const newStore = (options?: Parameters<typeof createLocalStore>[1]) =>
  createLocalStore(openDatabase(':memory:'), options);
const note = (payload?: unknown) => ({ recordType: 'note', userId: 'u', payload }) as const;

describe('the record log', () => {
  it('numbers records across all types, and reads them back unchanged', () => {
    // Months count from 0 here, so 5 is June.
    const store = newStore({ now: () => Date.UTC(2026, 5, 2, 10) });
    const payload = { text: 'a "quoted" word', list: [1, null, { deep: true }] };
    const first = store.append(note(payload));
    const second = store.append({ recordType: 'other', userId: 'u', id: 'mine', tier: 'lazy' });
    const third = store.append(note('text'));
    expect(first).toMatchObject({
      seq: 1,
      tier: 'eager',
      createdAt: '2026-06-02T10:00:00.000Z',
      updatedAt: '2026-06-02T10:00:00.000Z',
    });
    expect(first.id).toMatch(/^mem_[0-9a-z]{8}_[0-9a-z]{1,4}$/);
    expect(store.readAll()).toEqual([first, { ...second, payload: null }, third]);
    // The record of the other type took number 2, so the notes have a gap.
    expect(store.readAll('note').map(({ seq }) => seq)).toEqual([1, 3]);
  });

  it('continues after the highest number, whether or not that record was accepted', () => {
    const store = newStore();
    store.append(note());
    store.db.exec(`UPDATE memory_records SET seq = 5`);
    expect(store.append(note()).seq).toBe(6);
    store.markSynced(store.readAll().map(({ id }) => id));
    expect(store.append(note()).seq).toBe(7);
  });

  it('returns what the back end has not accepted, up to the requested limit', () => {
    const store = newStore();
    const ids = [1, 2, 3, 4].map((number) => store.append(note(number)).id);
    store.markSynced([]);
    // A repeated or unknown id is no error. Only the first record changes, which leaves 3 of 4
    // unsynced.
    store.markSynced([ids[0]!, ids[0]!, 'unknown']);
    const seqs = (options?: { limit?: number; afterSeq?: number }) =>
      store.getUnsynced(options).map(({ seq }) => seq);
    expect(seqs()).toEqual([2, 3, 4]);
    expect(seqs({ limit: 1, afterSeq: 2 })).toEqual([3]);
    expect(store.count()).toEqual({ total: 4, unsynced: 3 });
  });

  it('reports a failed commit, as on a full disk', () => {
    const db = new Database(':memory:');
    // The reference is only checked at the commit.
    db.exec(`CREATE TABLE disk (id TEXT PRIMARY KEY);
      CREATE TABLE memory_records (
        id TEXT PRIMARY KEY, record_type TEXT, user_id TEXT, seq INTEGER, created_at TEXT,
        updated_at TEXT, tier TEXT REFERENCES disk DEFERRABLE INITIALLY DEFERRED, payload TEXT,
        synced INTEGER)`);
    const store = createLocalStore(db);
    // The disk table has no row for the tier that is stored, so the insert itself succeeds and the
    // commit fails. The record must then be gone, not just reported.
    expect(() => store.append(note())).toThrow(/FOREIGN KEY/);
    expect(store.count().total).toBe(0);
  });

  it('skips a record that a damaged disk made unreadable', () => {
    const store = newStore();
    for (const payload of ['a', 'b']) store.append(note(payload));
    // Without its closing quote, the payload is no longer valid JSON.
    store.db.exec(`UPDATE memory_records SET payload = '"a' WHERE seq = 1`);
    expect(store.readAll().map(({ payload }) => payload)).toEqual(['b']);
    expect(store.getUnsynced().map(({ payload }) => payload)).toEqual(['b']);
  });

  it('generates another id if one is taken, but refuses a given one', () => {
    // The first record takes 'a'. The second draws 'a' twice more before it gets 'b', which uses
    // up the list.
    const draws = ['a', 'a', 'a', 'b'];
    const store = newStore({ genId: () => draws.shift() ?? 'a' });
    expect([store.append(note()).id, store.append(note()).id]).toEqual(['a', 'b']);
    expect(() => store.append({ ...note(), id: 'b' })).toThrow(/UNIQUE/);
    // From here on the generator returns nothing but 'a', so append has to give up instead of
    // trying forever.
    expect(() => store.append(note())).toThrow(/UNIQUE/);
    expect(store.count().total).toBe(2);
  });
});
