import { type CardForm, contentPieces, leftOut } from '../../../../src/data/memory/cardContents.ts';
import type { Line, Meeting } from '../transcripts.ts';
import type { CardContent, MeetingCard } from './meetingCard.ts';

/** How far back a run reads. */
const RECENT_MS = 5 * 60_000;

/** What was said last, a line for each turn, as the program's prompts take it. */
export function recentTalk({ parts }: Meeting): string {
  const lines = parts.flatMap((part) => part.lines);
  const latest = lines.at(-1)?.atMs ?? 0;
  const recent = lines.filter(({ atMs }) => atMs > latest - RECENT_MS);
  // A question can come before the first words are written down.
  return recent.map(lineOf).join('\n') || '(Nothing of what was said is written down yet.)';
}

/** The prompts know the engineer by the mark: nobody else's lines tell what is asked of them. */
function lineOf({ speaker, mine, text }: Line): string {
  return `${speaker || 'Someone'}${mine ? ' (engineer)' : ''}: ${text}`;
}

/** What the engineer has before them already: titles to keep away from, and the latest in full. */
export function shownCards(cards: readonly MeetingCard[]) {
  const shown = cards.filter(({ state }) => state === 'gathering' || state === 'finished');
  return {
    titles: shown.map(({ id, title, state }) =>
      state === 'finished' ? { cardId: id, title } : title,
    ),
    recent: shown
      .flatMap(({ id, title, content }) =>
        content ? [{ cardId: id, title, content: textOf(content) }] : [],
      )
      .slice(-5),
  };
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
