/*
 * Runs the card store against a real SQLite database in memory, opened anew for each test, so
 * nothing carries over. The first group saves cards repeatedly under different users and meetings
 * and checks what a later save changes and what it leaves alone. The second appends turns to
 * threads without saving a card first, since a thread doesn't depend on one.
 */
import { beforeEach, describe, expect, it } from 'vitest';

import type { MeetingId, UserId } from '../../shared/ids.ts';
import {
  appendThreadExchange,
  appendThreadTurn,
  getCard,
  getThread,
  listCards,
  listMeetingIdsByPrefix,
  saveCard,
  saveCardDetail,
} from './cardStore.ts';
import { type MemoryDb, openDatabase } from './database.ts';

let db: MemoryDb;
beforeEach(() => {
  db = openDatabase(':memory:');
});

const save = (id: string, meetingId: MeetingId = 'm', more: object = {}, userId: UserId = 'u') =>
  saveCard(db, { userId, meetingId, card: { id, ...more } });
const listed = (meetingId: MeetingId, userId: UserId = 'u') =>
  listCards(db, userId, meetingId).map(({ card }) => card['id']);

describe('stored cards', () => {
  it('keep their detail, time and position when they are saved again', async () => {
    for (const id of ['c', 'a', 'b']) await save(id);
    // With one time for all three rows, only the rowid can still order them. The fixed date also
    // shows whether a later save resets the creation time.
    db.exec(`UPDATE surfacing_cards SET created_at = '2026-01-01'`);
    await saveCardDetail(db, 'u', 'a', { sections: [] });
    await saveCardDetail(db, 'u', 'a', { sections: [1] });
    // Matches no row. The card saved under this id further down therefore starts with a null
    // detail.
    await saveCardDetail(db, 'u', 'unknown', {});
    const card = { id: 'a', title: 'New', diagrams: [{ content: 'x' }] };
    await saveCard(db, { userId: 'u', meetingId: 'm', card });
    expect(listed('m')).toEqual(['c', 'a', 'b']);
    const stored = { card, detail: { sections: [1] } };
    expect(getCard(db, 'u', 'a')).toEqual(stored);
    expect(listCards(db, 'u', 'm')[1]).toEqual({ ...stored, createdAt: '2026-01-01' });
    await save('unknown');
    expect(getCard(db, 'u', 'unknown')).toEqual({ card: { id: 'unknown' }, detail: null });
    // A card is identified by user and id, not by meeting, so this moves `c` instead of copying
    // it.
    await save('c', 'other');
    expect([listed('m'), listed('other')]).toEqual([['a', 'b', 'unknown'], ['c']]);
  });

  it('are found by the start of their meeting’s id, and only by their user', async () => {
    await save('a', 'mobile-qa:2026-06-01');
    await save('b', 'mobile-qa:2026-06-01');
    await save('c', 'mobile-qa:2026-06-02');
    await save('d', 'meeting');
    await save('a', 'mobile-qa:theirs', {}, 'them');
    // Sorted here because the query promises no order.
    const ids = (prefix: string) => listMeetingIdsByPrefix(db, 'u', prefix).toSorted();
    const days = ['mobile-qa:2026-06-01', 'mobile-qa:2026-06-02'];
    expect([ids('mobile-qa:'), ids('')]).toEqual([days, ['meeting', ...days]]);
    await saveCardDetail(db, 'them', 'b', 'theirs');
    expect(getCard(db, 'u', 'b')?.detail).toBeNull();
    expect([getCard(db, 'them', 'b'), listed('meeting', 'them')]).toEqual([null, []]);
  });
});

describe('threads of cards', () => {
  const question = { role: 'user', content: 'Why?' };
  const answer = { role: 'assistant', content: { content: 'So.', sections: [{ items: ['a'] }] } };

  it('number the turns separately for each card and user', async () => {
    await appendThreadTurn(db, 'u', 'a', question);
    await appendThreadTurn(db, 'u', 'b', question);
    await appendThreadTurn(db, 'them', 'a', question);
    // The highest number so far is 1, so these two get 2 and 3: the second insert already counts
    // the first.
    await appendThreadExchange(db, 'u', 'a', answer, question);
    expect(getThread(db, 'u', 'a')).toEqual([
      { seq: 1, ...question },
      { seq: 2, ...answer },
      { seq: 3, ...question },
    ]);
    expect(getThread(db, 'u', 'b')).toEqual([{ seq: 1, ...question }]);
    expect(getThread(db, 'u', 'c')).toEqual([]);
  });

  it('never store a question without its answer', async () => {
    // `undefined` has no JSON form, so this insert fails after the question's has run, and the
    // transaction must take the question back.
    const unstorable = { role: 'assistant', content: undefined };
    await expect(appendThreadExchange(db, 'u', 'a', question, unstorable)).rejects.toThrow();
    expect(getThread(db, 'u', 'a')).toEqual([]);
  });
});
