import { setImmediate as nextTurn } from 'node:timers/promises';

import { MOBILE_QA_PREFIX } from '../../../core/meetings/mobileQa.ts';
import { pointsOf, readContents } from '../../../data/memory/cardContents.ts';
import { listCardPages, type StoredCard } from '../../../data/memory/cardStore.ts';
import type { MemoryDb } from '../../../data/memory/database.ts';
import type { MeetingId, UserId } from '../../../shared/ids.ts';
import { textField } from '../../../shared/input.ts';
import { prepared } from '../../../shared/sqlite.ts';
import { cutText } from '../../../shared/text.ts';
import { gist, QUESTION_MAX_CHARS } from './consultTexts.ts';
import { keyWords } from './keyWords.ts';

/** An earlier question from the phone. */
export interface PastConsult {
  /** Epoch milliseconds. NaN if the time is unknown. */
  readonly at: number;
  readonly question: string;
  /** The beginning of the answer, on one line. */
  readonly answer: string;
  /** Its key words joined together. Equal if two questions are about the same thing. */
  readonly need: string;
}

/** The consults of one day, and the last change to that day's cards when they were read. */
interface Day {
  readonly change: number;
  readonly consults: readonly PastConsult[];
}

/**
 * What has been read from each memory, which belongs to one user. Only days whose cards have changed
 * are read again.
 */
const memories = new WeakMap<MemoryDb, ReadonlyMap<MeetingId, Day>>();

const CARDS_AT_ONCE = 20;
const ANSWER_MAX_CHARS = 200;

/**
 * Returns all earlier consults, unsorted. The first call reads thousands of cards, a few at a time,
 * since a meeting may be going on.
 */
export async function loadPastConsults(db: MemoryDb, userId: UserId): Promise<PastConsult[]> {
  const changed = prepared<[UserId, string], { meetingId: MeetingId; change: number }>(
    db,
    `SELECT meeting_id AS meetingId, change FROM card_changes
     WHERE user_id = ? AND meeting_id LIKE ? || '%'`,
  ).all(userId, MOBILE_QA_PREFIX);
  const known = memories.get(db);
  const days = new Map<MeetingId, Day>();
  let unyielded = 0;
  for (const { meetingId, change } of changed) {
    let day = known?.get(meetingId);
    if (day?.change !== change) {
      const consults: PastConsult[] = [];
      for (const cards of listCardPages(db, userId, meetingId, CARDS_AT_ONCE)) {
        consults.push(...cards.flatMap((card) => toConsult(card) ?? []));
        unyielded += cards.length;
        if (unyielded < CARDS_AT_ONCE) continue;
        unyielded = 0;
        await nextTurn();
      }
      day = { change, consults };
    }
    days.set(meetingId, day);
  }
  memories.set(db, days);
  return [...days.values()].flatMap(({ consults }) => consults);
}

function toConsult({ card, createdAt }: StoredCard): PastConsult | undefined {
  const question = cutText(textField(card, 'requestedQuery') ?? '', QUESTION_MAX_CHARS);
  if (!question.trim()) return undefined;
  return {
    at: Date.parse(textField(card, 'askedAt') || createdAt),
    question,
    answer: gist(pointsOf(readContents(card)).join(' '), ANSWER_MAX_CHARS),
    need: keyWords(question).join(' '),
  };
}
