/*
 * Answers the page's requests to save, list and correct cards and to read their threads. A handler
 * first reads the ids and refuses if one that it needs is missing, before it touches the database.
 * The rest runs inside `orFailure`, which turns an exception into a refusal, so the page gets an
 * answer in the same form either way. A correction goes through `correctCard` and, once stored, on
 * to the listener.
 */
import type { Answer, Refusal } from '../../bridge/answers.ts';
import type { MessageRouter } from '../../bridge/router.ts';
import {
  CONTEXT_NOTE_SECTIONS,
  type ContextNoteSection,
} from '../../core/meetings/contextNotes.ts';
import { getThread, listCards, saveCard } from '../../data/memory/cardStore.ts';
import type { MemoryManager } from '../../data/memory/memoryManager.ts';
import { errorText } from '../../shared/errors.ts';
import { asMeetingId, asUserId, type UserId } from '../../shared/ids.ts';
import { asRecord, textField } from '../../shared/input.ts';
import { correctCard } from './correction.ts';

/** Permanent facts about the engineer. Every later gather's prompt starts with them. */
const DEFAULT_SECTION: ContextNoteSection = 'user';

interface CardStoreIpcOptions {
  readonly manager: Pick<MemoryManager, 'forUser'>;
}

interface CardCorrectionIpcOptions extends CardStoreIpcOptions {
  /** Called once a correction is stored. The reply waits for it. */
  readonly onMemoryChanged?: ((userId: UserId) => unknown) | undefined;
}

const refusal = (error: string): Refusal => ({ ok: false, error });

/** Gives the page access to its stored cards and their threads. Each request names its user. */
export function registerCardStoreIpc(
  router: MessageRouter,
  { manager }: CardStoreIpcOptions,
): void {
  router.handle('cards:save', (_event, input) => {
    const { userId, meetingId } = idsOf(input);
    if (!userId) return refusal('userId required');
    if (!meetingId) return refusal('meetingId required');
    const card = asRecord(asRecord(input)['card']);
    const id = textField(card, 'id');
    if (id === undefined) return refusal('card with id required');
    // Opening the user's memory happens inside the callback, so that its failure is answered as a
    // refusal too.
    return orFailure('save failed', async () => {
      const { db } = await manager.forUser(userId);
      // Stores the card with all its fields. Adding `id` again gives the type the text that was
      // checked above.
      await saveCard(db, { userId, meetingId, card: { ...card, id } });
      return { ok: true };
    });
  });

  router.handle('cards:list', (_event, input) => {
    const { userId, meetingId } = idsOf(input);
    if (!userId) return refusal('userId required');
    if (!meetingId) return refusal('meetingId required');
    return orFailure('list failed', async () => {
      const { db } = await manager.forUser(userId);
      return { ok: true, cards: listCards(db, userId, meetingId) };
    });
  });

  router.handle('cards:thread', (_event, input) => {
    const { userId, cardId } = idsOf(input);
    if (!userId) return refusal('userId required');
    if (!cardId) return refusal('cardId required');
    return orFailure('thread read failed', async () => {
      const { db } = await manager.forUser(userId);
      return { ok: true, turns: getThread(db, userId, cardId) };
    });
  });
}

/** Lets the page correct a card, for every meeting to come. */
export function registerCardCorrectionIpc(
  router: MessageRouter,
  { manager, onMemoryChanged }: CardCorrectionIpcOptions,
): void {
  router.handle('cards:correct', (_event, input) => {
    // Unlike the other channels, this one trims its ids, so an id of spaces counts as missing.
    const { userId, meetingId, cardId } = idsOf(input, (text) => text.trim());
    const correction = textField(input, 'correction')?.trim();
    if (!userId) return refusal('userId required');
    if (!meetingId) return refusal('meetingId required');
    if (!cardId) return refusal('cardId required');
    if (!correction) return refusal('correction text required');
    const asked = asRecord(input)['section'];
    // A missing or unknown section isn't refused: `architecture`, for example, ends up as `user`.
    // Searching the list also gives the value its narrow type without a cast.
    const section = CONTEXT_NOTE_SECTIONS.find((one) => one === asked) ?? DEFAULT_SECTION;
    return orFailure('correction failed', async () => {
      const memory = await manager.forUser(userId);
      const obstacle = correctCard(memory, { userId, meetingId, cardId, correction, section });
      // Returns before the listener is called, so it hears only of corrections that were stored.
      if (obstacle !== undefined) return refusal(obstacle);
      try {
        await onMemoryChanged?.(userId);
      } catch {
        // The correction is stored, even if its listener fails.
      }
      return { ok: true };
    });
  });
}

/**
 * A field that is missing or isn't text becomes an empty string, so one falsy check in the handler
 * covers all these cases. Handlers check only the ids they use; `cards:thread`, for instance,
 * ignores the meeting.
 */
function idsOf(input: unknown, read = (text: string): string => text) {
  const field = (name: string): string => read(textField(input, name) ?? '');
  return {
    userId: asUserId(field('userId')),
    meetingId: asMeetingId(field('meetingId')),
    cardId: field('cardId'),
  };
}

async function orFailure<Fields extends object>(
  fallback: string,
  work: () => Promise<Answer<Fields>>,
): Promise<Answer<Fields>> {
  try {
    // The `await` matters: without it, a rejected promise would leave this function without
    // passing through the `catch`.
    return await work();
  } catch (error) {
    // Falls back if something other than an `Error` was thrown or if its text is empty, so the
    // page doesn't get a refusal without a reason.
    return refusal((error instanceof Error && errorText(error)) || fallback);
  }
}
