/*
 * Sends requests through a test router to the real card handlers, backed by an in-memory database,
 * and checks both the answers and what ends up in the project memory. Every test starts with a new
 * store and router, while the listener mock is shared and only has its calls cleared. The helpers
 * at the top fill in valid ids, so a test states just what differs.
 */
import { beforeEach, expect, test, vi } from 'vitest';

import { createTestRouter, type TestRouter } from '../../bridge/testRouter.ts';
import { openDatabase } from '../../data/memory/database.ts';
import { createLocalStore, type LocalStore } from '../../data/memory/localStore.ts';
import type { MemoryManager } from '../../data/memory/memoryManager.ts';
import { getProjectMemory } from '../../data/memory/projectMemory.ts';
import type { UserId } from '../../shared/ids.ts';
import type { UnknownRecord } from '../../shared/input.ts';
import { registerCardCorrectionIpc, registerCardStoreIpc } from './channels.ts';

let router: TestRouter;
let store: LocalStore;
/**
 * Rejects on purpose: each correction that is still answered with `ok: true` shows that a failing
 * listener doesn't spoil the reply.
 */
const onMemoryChanged = vi.fn(() => Promise.reject(new Error('nothing warmed')));

beforeEach(() => {
  store = createLocalStore(openDatabase(':memory:'));
  // Knows a single user. The error for any other lets a test see how a failure inside the manager
  // reaches the page.
  const manager = {
    async forUser(userId: UserId) {
      if (userId !== 'u') throw new Error(`no user "${userId}"`);
      return { db: store.db, store };
    },
  } as unknown as MemoryManager;
  router = createTestRouter();
  registerCardStoreIpc(router, { manager });
  registerCardCorrectionIpc(router, { manager, onMemoryChanged });
  // Clears the recorded calls but keeps the rejecting implementation. Without it, calls from an
  // earlier test would break the check that a failed correction notifies nobody.
  onMemoryChanged.mockClear();
});

const IDS = { userId: 'u', meetingId: 'm', cardId: 'c1' };
/**
 * `extra` stands for a field that the handlers don't know. It has to survive both saving and
 * correcting.
 */
const CARD = { id: 'c1', title: 'Bob owns the retries', sections: [], extra: true };
const save = (card: UnknownRecord) => router.request('cards:save', { ...IDS, card });
const list = () => router.request('cards:list', IDS);
const correct = (correction: string, more: UnknownRecord = {}) =>
  router.request('cards:correct', { ...IDS, correction, ...more });
/**
 * Looks through all sections, so a note that landed in an unexpected one is found too.
 */
const notes = () => Object.values(getProjectMemory(store).sections).flat();

test('a correction marks the card and is known from then on', async () => {
  await save(CARD);
  // A second card that nobody corrects, to show that the correction leaves it alone.
  await save({ id: 'c2' });
  expect(await correct(' Priya owns them. ')).toEqual({ ok: true });
  const card = { ...CARD, correctedByUser: { note: 'Priya owns them.', at: expect.any(String) } };
  const stored = { detail: null, createdAt: expect.any(String) };
  expect(await list()).toEqual({
    ok: true,
    cards: [
      { card, ...stored },
      { card: { id: 'c2' }, ...stored },
    ],
  });
  expect(getProjectMemory(store).sections.user).toMatchObject([
    {
      content: 'Priya owns them.',
      kind: 'correction',
      supersedes: CARD.title,
      sourceMeetingId: 'm',
    },
  ]);
  expect(onMemoryChanged).toHaveBeenCalledWith('u');
});

test('a card that is corrected again leaves only its latest correction in the memory', async () => {
  await save(CARD);
  await save({ ...CARD, id: 'c2', title: 'The retry delay' });
  await correct('The delay is 30 seconds.', { cardId: 'c2' });
  await correct('Priya owns them.');
  // Moves the correction of `c1` from the default section to `team`, so the earlier note has to be
  // found across sections.
  await correct('Callum owns them.', { section: 'team' });
  // This name is not an accepted section, so the note is expected back under `user`, and `team`
  // ends up empty.
  await correct('Nobody owns them.', { section: 'architecture' });
  await correct('The delay is 60 seconds.', { cardId: 'c2' });
  const { user, team } = getProjectMemory(store).sections;
  expect(user.map(({ content }) => content)).toEqual([
    'Nobody owns them.',
    'The delay is 60 seconds.',
  ]);
  expect(team).toEqual([]);
});

test('a correction that can’t be stored completely leaves nothing behind, so that it can be tried again', async () => {
  await save(CARD);
  // Lets the note be written first and then makes the update of the card fail, which is the point
  // where half a correction could remain.
  store.db.exec(`CREATE TRIGGER full BEFORE UPDATE ON surfacing_cards
                 BEGIN SELECT raise(ABORT, 'database or disk is full'); END`);
  expect(await correct('Priya.')).toEqual({ ok: false, error: 'database or disk is full' });
  expect([notes(), onMemoryChanged.mock.calls]).toEqual([[], []]);
  store.db.exec('DROP TRIGGER full');
  expect(await correct('Priya.')).toEqual({ ok: true });
  // One note, not two: the first attempt was rolled back.
  expect(notes()).toHaveLength(1);
});

// Each input is laid over the valid ids. A blank user id is refused by `cards:correct`, which
// trims, but passes the check of `cards:save`, so there the error comes from the manager. In the
// last row everything is valid, but no card was saved.
test.each([
  ['cards:save', { userId: '' }, 'userId required'],
  ['cards:save', { meetingId: undefined }, 'meetingId required'],
  ['cards:save', { card: { title: 'no id' } }, 'card with id required'],
  ['cards:save', { userId: ' ', card: CARD }, 'no user " "'],
  ['cards:list', { meetingId: 4 }, 'meetingId required'],
  ['cards:thread', { cardId: '' }, 'cardId required'],
  ['cards:correct', { userId: ' ' }, 'userId required'],
  ['cards:correct', { correction: ' ' }, 'correction text required'],
  ['cards:correct', { correction: 'Priya.' }, 'card not found'],
] as const)('%s refuses %j: %s', async (channel, input, error) => {
  expect(await router.request(channel, { ...IDS, ...input })).toEqual({ ok: false, error });
  expect(notes()).toEqual([]);
});
