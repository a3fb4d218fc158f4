import { textField } from '../../shared/input.ts';

/** A card that was already surfaced in this meeting. */
export interface SurfacedRef {
  readonly cardId?: string;
  readonly title: string;
}

/** What the page sent as already surfaced: titles, or records of a title and perhaps a card id. */
export function normalizeSurfacedRefs(sent: unknown): SurfacedRef[] {
  if (!Array.isArray(sent)) return [];
  return sent.flatMap((entry: unknown) => {
    const title = (typeof entry === 'string' ? entry : textField(entry, 'title'))?.trim();
    const cardId = textField(entry, 'cardId')?.trim();
    if (!title) return [];
    return [cardId ? { cardId, title } : { title }];
  });
}
