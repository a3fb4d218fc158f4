import { readDiagrams, readSection } from '../../core/tools/deliveries/readCardParts.ts';
import type { CardDiagram, CardSection } from '../../data/memory/card.ts';
import { asRecord, recordsOf, textField } from '../../shared/input.ts';

/** What a card chat run answers: more detail on a card, or the answer to a question under it. */
export interface CardReplyPayload {
  /** The chat bubble above the sections. */
  content?: string;
  sections: CardSection[];
  diagrams?: CardDiagram[];
}

/**
 * The reply in a model's arguments; null when no section has an item, or when the answer to a
 * question in the thread has no text for its bubble.
 */
export function normalizeReply(input: unknown, mode: 'detail' | 'thread'): CardReplyPayload | null {
  const content = textField(input, 'content')?.trim();
  const sections = recordsOf(asRecord(input)['sections'])
    .map(readSection)
    .filter(({ items }) => items.length > 0);
  if (sections.length === 0 || (mode === 'thread' && !content)) return null;
  const diagrams = readDiagrams(asRecord(input)['diagrams']);
  return { ...(content && { content }), sections, ...(diagrams.length > 0 && { diagrams }) };
}
