import { asRecord, textField } from '../../shared/input.ts';

/** A card that has already been surfaced in this meeting. */
export interface SurfacedRef {
  readonly cardId?: string;
  readonly title: string;
  /**
   * Set if the title is a question to the engineer that has a card, or will get one. The page includes
   * it for as long as the transcript contains it.
   */
  readonly isQuestion?: boolean;
}

/**
 * Reads what the page sent as already surfaced: titles, or records with a title and possibly a card id.
 */
export function normalizeSurfacedRefs(sent: unknown): SurfacedRef[] {
  if (!Array.isArray(sent)) return [];
  return sent.flatMap((entry: unknown) => {
    const title = (typeof entry === 'string' ? entry : textField(entry, 'title'))?.trim();
    if (!title) return [];
    const cardId = textField(entry, 'cardId')?.trim();
    const isQuestion = asRecord(entry)['isQuestion'] === true;
    return [{ ...(cardId && { cardId }), title, ...(isQuestion && { isQuestion }) }];
  });
}
