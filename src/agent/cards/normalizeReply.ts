import { readDiagrams, readSection } from '../../data/memory/cardContents.ts';
import { asRecord, recordsOf, textField } from '../../shared/input.ts';
import type { CardDetail } from './cardChat.ts';

/** The answer of a card chat: more detail on a card, or a reply to a question about it. */
export interface CardReplyPayload extends CardDetail {
  /** The chat bubble above the sections. */
  readonly content?: string;
}

/**
 * Reads the reply from a model's arguments. Returns null if no section has an item, or if a reply in a
 * thread has no text for its bubble.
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
