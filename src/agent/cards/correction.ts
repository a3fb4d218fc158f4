import { type ContextNoteSection, keepContextNote } from '../../core/meetings/contextNotes.ts';
import { getCard, saveCardNow } from '../../data/memory/cardStore.ts';
import type { UserMemory } from '../../data/memory/memoryManager.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import { textField } from '../../shared/input.ts';
import { inTransaction } from '../../shared/sqlite.ts';

export interface Correction {
  readonly userId: UserId;
  readonly meetingId: MeetingId;
  readonly cardId: string;
  /** The fact as it is right. */
  readonly correction: string;
  readonly section: ContextNoteSection;
}

/**
 * Keeps the corrected fact in the engineer's project memory and marks the card with it: both or neither,
 * or a second try would note the fact twice. Gives what keeps it from being done.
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
        // The wrong claim rides only here: whoever reads the fact itself takes it for true.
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
