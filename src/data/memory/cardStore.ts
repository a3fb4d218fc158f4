import type { MeetingId, UserId } from '../../shared/ids.ts';
import { isRecord, parseJson, type UnknownRecord } from '../../shared/input.ts';
import { inTransaction, prepared } from '../../shared/sqlite.ts';
import type { MemoryDb } from './database.ts';

/**
 * Stores cards, their details and the conversations about them permanently. A card is returned exactly
 * as it was saved; only its `id` is read here. One user never sees what is stored for another.
 */
export interface StoredCard {
  readonly card: UnknownRecord;
  /** Null until one has been saved. */
  readonly detail: unknown;
  /** When the card was first saved. */
  readonly createdAt: string;
}

interface NewThreadTurn {
  readonly role: string;
  /** Any JSON value. */
  readonly content: unknown;
}

export interface ThreadTurn extends NewThreadTurn {
  /** Numbered from 1 without gaps. */
  readonly seq: number;
}

interface SavedCard {
  readonly userId: UserId;
  readonly meetingId: MeetingId;
  readonly card: { readonly id: string };
}

interface CardRow {
  payload: string;
  detail: string | null;
  createdAt: string;
}

/**
 * Saves a card. Saving it again replaces it, and may move it to another meeting, but it keeps its
 * detail, its creation time and therefore its place in the list.
 */
export async function saveCard(db: MemoryDb, saved: SavedCard): Promise<void> {
  saveCardNow(db, saved);
}

/** Saves a card synchronously, for use inside a transaction. */
export function saveCardNow(db: MemoryDb, saved: SavedCard): void {
  prepared(
    db,
    `INSERT INTO surfacing_cards (user_id, card_id, meeting_id, payload, created_at)
     VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (user_id, card_id) DO UPDATE
       SET meeting_id = excluded.meeting_id, payload = excluded.payload`,
  ).run(saved.userId, saved.card.id, saved.meetingId, JSON.stringify(saved.card), now());
}

export function getCard(
  db: MemoryDb,
  userId: UserId,
  cardId: string,
): Pick<StoredCard, 'card' | 'detail'> | null {
  const row = prepared<[UserId, string], CardRow>(
    db,
    'SELECT payload, detail FROM surfacing_cards WHERE user_id = ? AND card_id = ?',
  ).get(userId, cardId);
  return row ? parseCard(row) : null;
}

/** Returns the cards of one meeting, in the order in which they were first saved. */
export function listCards(db: MemoryDb, userId: UserId, meetingId: MeetingId): StoredCard[] {
  return readCards(db, userId, meetingId, -1, 0).flatMap(toStoredCard);
}

/**
 * Yields the cards of one meeting a few at a time, so that a caller who reads them all doesn't hold up
 * a live meeting.
 */
export function* listCardPages(
  db: MemoryDb,
  userId: UserId,
  meetingId: MeetingId,
  size: number,
): Generator<StoredCard[], void, void> {
  for (let offset = 0; ; offset += size) {
    const rows = readCards(db, userId, meetingId, size, offset);
    yield rows.flatMap(toStoredCard);
    if (rows.length < size) return;
  }
}

function readCards(
  db: MemoryDb,
  userId: UserId,
  meetingId: MeetingId,
  limit: number,
  offset: number,
): CardRow[] {
  return prepared<[UserId, MeetingId, number, number], CardRow>(
    db,
    `SELECT payload, detail, created_at AS createdAt FROM surfacing_cards
     WHERE user_id = ? AND meeting_id = ? ORDER BY created_at, rowid LIMIT ? OFFSET ?`,
  ).all(userId, meetingId, limit, offset);
}

/** Returns an empty list for a card that can't be read. */
function toStoredCard(row: CardRow): StoredCard[] {
  const parsed = parseCard(row);
  return parsed ? [{ ...parsed, createdAt: row.createdAt }] : [];
}

/**
 * Returns the meetings for which the user has cards, without duplicates and unsorted. `%` and `_` in
 * the prefix are wildcards. An empty prefix matches all.
 */
export function listMeetingIdsByPrefix(db: MemoryDb, userId: UserId, prefix: string): MeetingId[] {
  return prepared<[UserId, string], { meetingId: MeetingId }>(
    db,
    `SELECT DISTINCT meeting_id AS meetingId FROM surfacing_cards
     WHERE user_id = ? AND meeting_id LIKE ? || '%'`,
  )
    .all(userId, prefix)
    .map(({ meetingId }) => meetingId);
}

/**
 * Returns the meetings for which the user has cards, starting with the one that has the newest card.
 */
export function listMeetingIdsByNewestCard(db: MemoryDb, userId: UserId): MeetingId[] {
  return prepared<[UserId], { meetingId: MeetingId }>(
    db,
    `SELECT meeting_id AS meetingId FROM surfacing_cards
     WHERE user_id = ? GROUP BY meeting_id ORDER BY max(created_at) DESC`,
  )
    .all(userId)
    .map(({ meetingId }) => meetingId);
}

/** Replaces an earlier detail. Does nothing if there is no such card. */
export async function saveCardDetail(
  db: MemoryDb,
  userId: UserId,
  cardId: string,
  detail: unknown,
): Promise<void> {
  prepared(db, 'UPDATE surfacing_cards SET detail = ? WHERE user_id = ? AND card_id = ?').run(
    JSON.stringify(detail),
    userId,
    cardId,
  );
}

/** The card itself doesn't have to be stored. */
export async function appendThreadTurn(
  db: MemoryDb,
  userId: UserId,
  cardId: string,
  turn: NewThreadTurn,
): Promise<void> {
  insertTurns(db, userId, cardId, [turn]);
}

/** Stores a question and its answer, either both or neither. */
export async function appendThreadExchange(
  db: MemoryDb,
  userId: UserId,
  cardId: string,
  question: NewThreadTurn,
  answer: NewThreadTurn,
): Promise<void> {
  insertTurns(db, userId, cardId, [question, answer]);
}

export function getThread(db: MemoryDb, userId: UserId, cardId: string): ThreadTurn[] {
  return prepared<[UserId, string], { seq: number; role: string; content: string }>(
    db,
    'SELECT seq, role, content FROM card_threads WHERE user_id = ? AND card_id = ? ORDER BY seq',
  )
    .all(userId, cardId)
    .map((turn) => ({ ...turn, content: parseJson(turn.content) }))
    .filter(({ content }) => content !== undefined);
}

function insertTurns(
  db: MemoryDb,
  userId: UserId,
  cardId: string,
  turns: readonly NewThreadTurn[],
): void {
  const insert = prepared<[object]>(
    db,
    `INSERT INTO card_threads (user_id, card_id, seq, role, content, created_at)
     SELECT @userId, @cardId, coalesce(max(seq), 0) + 1, @role, @content, @createdAt
     FROM card_threads WHERE user_id = @userId AND card_id = @cardId`,
  );
  const createdAt = now();
  inTransaction(db, () => {
    for (const { role, content } of turns) {
      insert.run({ userId, cardId, role, content: JSON.stringify(content), createdAt });
    }
  });
}

/** Returns null for a card that can't be read, so that the others are still shown. */
function parseCard({ payload, detail }: CardRow): Pick<StoredCard, 'card' | 'detail'> | null {
  const card = parseJson(payload);
  return isRecord(card)
    ? { card, detail: detail === null ? null : (parseJson(detail) ?? null) }
    : null;
}

function now(): string {
  return new Date().toISOString();
}
