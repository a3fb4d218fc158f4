import { type CardForm, contentPieces, leftOut } from '../../../../src/data/memory/cardContents.ts';
import type { SurfacedRef } from '../../../../src/data/prompts/surfacedRefs.ts';
import { textField } from '../../../../src/shared/input.ts';
import type { Line, Meeting } from '../transcripts.ts';
import type { CardContent, MeetingCard } from './meetingCard.ts';

/** How far back a run reads. */
const RECENT_MS = 5 * 60_000;

/** What was said last, a line for each turn, as the program's prompts take it. */
export function recentTalk(meeting: Meeting): string {
  const lines = meeting.parts.flatMap((part) => part.lines);
  const recent = lines.filter(isRecentIn(meeting));
  // A question can come before the first words are written down.
  return recent.map(lineOf).join('\n') || '(Nothing of what was said is written down yet.)';
}

/** Whether a run still reads what was said then. */
function isRecentIn({ parts }: Meeting): (said: { readonly atMs: number }) => boolean {
  const latest = parts.findLast(({ lines }) => lines.length > 0)?.lines.at(-1)?.atMs ?? 0;
  return ({ atMs }) => atMs > latest - RECENT_MS;
}

/** The prompts know the engineer by the mark: nobody else's lines tell what is asked of them. */
function lineOf({ speaker, mine, text }: Line): string {
  return `${speaker || 'Someone'}${mine ? ' (engineer)' : ''}: ${text}`;
}

/** What has its card already, or came to nothing: titles to keep away from, and the latest in full. */
export function shownCards(cards: readonly MeetingCard[], meeting: Meeting) {
  const isRecent = isRecentIn(meeting);
  return {
    titles: cards.flatMap((card) => titlesOf(card, isRecent(card))),
    recent: cards
      .flatMap(({ id, title, content }) =>
        content ? [{ cardId: id, title, content: textOf(content) }] : [],
      )
      .slice(-5),
  };
}

/** While a run still reads what led to a card, it would find that once more. */
function titlesOf(
  { id, reason, state, title, content }: MeetingCard,
  isRecent: boolean,
): SurfacedRef[] {
  if (state === 'failed' || (state === 'empty' && !isRecent)) return [];
  const own = content && { cardId: id, title: textField(content.stored, 'title') ?? title };
  if (reason !== 'question' || !isRecent) return [own ?? { title }];
  const question = { title, isQuestion: true };
  return own ? [own, question] : [question];
}

const LINES: CardForm<string> = {
  sections: (sections) =>
    sections.flatMap(({ heading, items }) => [
      ...(heading === undefined ? [] : [`${heading}:`]),
      ...items,
    ]),
  diagrams: leftOut,
  sideBySideDiagrams: leftOut,
};

function textOf(content: CardContent): string {
  const { correction } = content;
  return [
    ...(correction === undefined ? [] : [`Corrected: ${correction}`]),
    ...contentPieces(content, LINES),
  ].join('\n');
}
