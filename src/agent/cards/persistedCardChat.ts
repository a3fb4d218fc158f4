import { correctionOf } from '../../data/memory/card.ts';
import {
  type CardForm,
  contentPieces,
  leftOut,
  readContents,
} from '../../data/memory/cardContents.ts';
import {
  appendThreadExchange,
  getCard,
  getThread,
  saveCard,
  saveCardDetail,
  type ThreadTurn,
} from '../../data/memory/cardStore.ts';
import type { MemoryDb } from '../../data/memory/database.ts';
import { errorText } from '../../shared/errors.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import { textField } from '../../shared/input.ts';
import type {
  CardChatDeps,
  CardChatRequest,
  CardChatResult,
  CardChatTurn,
  CardDetail,
} from './cardChat.ts';
import { runCardChat } from './runCardChat.ts';

/** Where a card's detail and thread are stored. */
export interface CardChatPersistence {
  readonly userId: UserId;
  /** If missing, the chat doesn't store a card that isn't stored yet. */
  readonly meetingId?: MeetingId | undefined;
  readonly db: MemoryDb;
  /** The card with everything that the page sent, to be stored if it isn't yet. */
  readonly newCard: { readonly id: string };
}

/**
 * Answers a follow-up like `runCardChat`, but on the stored card: a detail is worked out only once, a
 * thread continues where it left off, and a correction overrides the card that the page sent. Rejects
 * if the store can't be read.
 */
export async function runCardChatPersisted(
  request: CardChatRequest,
  deps: CardChatDeps,
  persistence: CardChatPersistence | undefined,
): Promise<CardChatResult> {
  if (!persistence?.userId) return runCardChat(request, deps);
  const { db, userId } = persistence;
  const stored = getCard(db, userId, request.card.id);
  const correctedByUser = correctionOf(stored?.card);
  const card = correctedByUser ? { ...request.card, correctedByUser } : request.card;
  const run = request.mode === 'detail' ? detailOf : answerInThread;
  return run({ ...request, card }, deps, { ...persistence, stored });
}

type Kept = CardChatPersistence & { readonly stored: ReturnType<typeof getCard> };

async function detailOf(
  request: CardChatRequest,
  deps: CardChatDeps,
  { db, userId, meetingId, newCard, stored }: Kept,
): Promise<CardChatResult> {
  const { card } = request;
  const { correctedByUser } = card;
  if (stored?.detail) {
    const detail = stored.detail as CardDetail;
    return { ok: true, mode: 'detail', detail, ...(correctedByUser && { correctedByUser }) };
  }
  const isNew = meetingId && !stored;
  const lost = isNew && (await obstacleTo(saveCard(db, { userId, meetingId, card: newCard })));
  const result = await runCardChat(request, deps);
  if (!result.ok || result.mode !== 'detail') return result;
  const notKept = lost || (await obstacleTo(saveCardDetail(db, userId, card.id, result.detail)));
  return { ...result, ...(notKept && { notKept }) };
}

async function answerInThread(
  request: CardChatRequest,
  deps: CardChatDeps,
  { db, userId }: Kept,
): Promise<CardChatResult> {
  const { card, userMessage } = request;
  const kept = getThread(db, userId, card.id);
  const priorTurns = kept.length > 0 ? kept.map(toPromptTurn) : request.priorTurns;
  const result = await runCardChat({ ...request, priorTurns }, deps);
  if (!result.ok || result.mode !== 'thread') return result;
  const question = { role: 'user', content: userMessage };
  const answer = { role: 'assistant', content: result.message };
  const notKept = await obstacleTo(appendThreadExchange(db, userId, card.id, question, answer));
  return { ...result, ...(notKept && { notKept }) };
}

/**
 * Returns why something can't be stored. Even if the disk is full, the answer is still worth showing.
 */
async function obstacleTo(write: Promise<void>): Promise<string | undefined> {
  try {
    await write;
    return undefined;
  } catch (error) {
    console.warn(`[cardChat] the answer can't be saved: ${errorText(error)}`);
    return errorText(error);
  }
}

function toPromptTurn({ role, content }: ThreadTurn): CardChatTurn {
  return { role: role === 'user' ? 'user' : 'assistant', content: flattenTurnContent(content) };
}

const TURN: CardForm<string | undefined> = {
  sections: (sections) =>
    sections.flatMap(({ heading, items }) => [heading, ...items.map((item) => `- ${item}`)]),
  diagrams: leftOut,
  sideBySideDiagrams: leftOut,
};

/** Returns a stored turn as the text that follows its speaker's name. */
function flattenTurnContent(content: unknown): string {
  // The engineer's own turns, and answers from earlier versions.
  if (typeof content === 'string') return content;
  const lines = [
    textField(content, 'content'),
    ...contentPieces(readContents(content), TURN),
  ].filter(Boolean);
  return lines.length > 0 ? lines.join('\n') : JSON.stringify(content);
}
