import { textField } from '../../shared/input.ts';

/** A card of this meeting, as the page sends it. It has no id until it is finished. */
export interface ShownRef {
  readonly cardId?: string;
  readonly title: string;
}

/**
 * What is known about a topic that has come up in this meeting: it has a card, will get one, came to
 * nothing or failed.
 */
export interface SurfacedRef extends ShownRef {
  // As the topic was found. Only known for as long as the transcript contains the words.
  readonly topic?: string;
  readonly triggerPhrase?: string;
  readonly directedQuestion?: string;
}

/**
 * Reads what the page sent as already surfaced: titles, or records with a title and possibly more.
 */
export function normalizeSurfacedRefs(sent: unknown): SurfacedRef[] {
  if (!Array.isArray(sent)) return [];
  return sent.flatMap((entry: unknown) => {
    const title = (typeof entry === 'string' ? entry : textField(entry, 'title'))?.trim();
    if (!title) return [];
    const [cardId, topic, triggerPhrase, directedQuestion] = [
      'cardId',
      'topic',
      'triggerPhrase',
      'directedQuestion',
    ].map((name) => textField(entry, name)?.trim());
    return [
      {
        ...(cardId && { cardId }),
        title,
        ...(topic && { topic }),
        ...(triggerPhrase && { triggerPhrase }),
        ...(directedQuestion && { directedQuestion }),
      },
    ];
  });
}
