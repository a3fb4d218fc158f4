import { asRecord, textField } from '../../shared/input.ts';

/** A card that was already surfaced in this meeting. */
export interface SurfacedRef {
  readonly cardId?: string;
  readonly title: string;
  /**
   * The title is a question that was put to the engineer, and a card is there for it or on its way. The
   * page names it for as long as the transcript holds it.
   */
  readonly isQuestion?: boolean;
}

/** What the page sent as already surfaced: titles, or records of a title and perhaps a card id. */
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
