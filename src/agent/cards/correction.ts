import { type ContextNoteSection, keepContextNote } from '../../core/meetings/contextNotes.ts';
import { getCard, saveCardNow } from '../../data/memory/cardStore.ts';
import type { UserMemory } from '../../data/memory/memoryManager.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import { textField } from '../../shared/input.ts';
import { inTransaction } from '../../shared/sqlite.ts';

interface Correction {
  readonly userId: UserId;
  readonly meetingId: MeetingId;
  readonly cardId: string;
  /** The correct fact. */
  readonly correction: string;
  readonly section: ContextNoteSection;
}

/**
 * Stores the corrected fact in the engineer's project memory and marks the card with it. It does both
 * or neither, since a second attempt would otherwise store the fact twice. Returns the reason if it
 * can't be done.
 */
export function correctCard(
  { db, store }: Pick<UserMemory, 'db' | 'store'>,
  { userId, meetingId, cardId, correction, section }: Correction,
): string | undefined {
  return inTransaction(db, () => {
    const card = getCard(db, userId, cardId)?.card;
    if (!card) return 'card not found';
    const note = keepContextNote(
      {
        kind: 'correction',
        section,
        content: correction,
        // The wrong claim belongs only here: anybody who reads the fact itself takes it to be true.
        supersedes: textField(card, 'title'),
        sourceMeetingId: meetingId,
      },
      { store, userId },
    );
    if (!note.ok) return note.text;
    const correctedByUser = { note: correction, at: new Date().toISOString() };
    const corrected = { ...card, id: cardId, correctedByUser };
    saveCardNow(db, { userId, meetingId, card: corrected });
    return undefined;
  });
}
