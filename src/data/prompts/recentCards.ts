import { cutText } from '../../shared/text.ts';

/** A card on the engineer's screen. */
export interface RecentCard {
  readonly cardId?: string | undefined;
  readonly title: string;
  readonly content: string;
}

/**
 * Returns the newest cards as prompt lines, each with a heading and its content. If they are too long
 * together, older ones are dropped first. The newest is cut, but never left out.
 */
export function renderRecentCards(
  cards: readonly RecentCard[] | undefined,
  { maxCards = 3, maxChars = 1500 } = {},
): string[] {
  let rendered = (cards ?? [])
    .map((card) => ({ ...card, title: card.title.trim(), content: card.content.trim() }))
    .filter((card) => card.title !== '' && card.content !== '')
    .slice(-maxCards)
    .map(({ cardId, title, content }): [heading: string, content: string] => [
      `### ${cardId ? `[${cardId}] ` : ''}${title}`,
      content,
    ]);
  while (rendered.length > 1 && rendered.flat().join('\n').length > maxChars) {
    rendered = rendered.slice(1);
  }
  const [only, ...others] = rendered;
  if (!only || others.length > 0) return rendered.flat();
  const [heading, content] = only;
  return [heading, cutText(content, Math.max(0, maxChars - heading.length - 1))];
}
