import { type CardForm, contentPieces, leftOut } from '../../../../src/data/memory/cardContents.ts';
import type { SurfacedRef } from '../../../../src/data/prompts/surfacedRefs.ts';
import { textField } from '../../../../src/shared/input.ts';
import type { Line, Meeting } from '../transcripts.ts';
import type { CardContent, MeetingCard } from './meetingCard.ts';

/** How far back a run reads. */
const RECENT_MS = 5 * 60_000;

/**
 * Returns what was said most recently, one line per turn, in the form that the program's prompts use.
 */
export function recentTalk(meeting: Meeting): string {
  const lines = meeting.parts.flatMap((part) => part.lines);
  const recent = lines.filter(isRecentIn(meeting));
  // A question may come before the first words have been transcribed.
  return recent.map(lineOf).join('\n') || '(Nothing of what was said is written down yet.)';
}

/** Returns whether a run still reads what was said at that time. */
function isRecentIn({ parts }: Meeting): (line: { readonly atMs: number }) => boolean {
  const latest = parts.findLast(({ lines }) => lines.length > 0)?.lines.at(-1)?.atMs ?? 0;
  return ({ atMs }) => atMs > latest - RECENT_MS;
}

/** The prompts recognise the engineer by this mark. Unmarked lines count as another participant's. */
function lineOf({ speaker, mine, text }: Line): string {
  return `${speaker || 'Someone'}${mine ? ' (engineer)' : ''}: ${text}`;
}

/**
 * Returns what already has a card or came to nothing: titles to avoid, and the latest cards in full.
 */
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

/** As long as a run still reads the words that led to a card, it would find the same topic again. */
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
