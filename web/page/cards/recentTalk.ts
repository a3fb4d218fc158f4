import { type CardForm, contentPieces, leftOut } from '../../../src/data/memory/cardContents.ts';
import { isPlaceholderName } from '../../../src/data/memory/speakerLabels.ts';
import type { ShownRef } from '../../../src/data/prompts/surfacedRefs.ts';
import { textField } from '../../../src/shared/input.ts';
import { logText } from '../../../src/shared/text.ts';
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
  const name = unmarkedName(speaker);
  const line = `${isPlaceholderName(name) ? 'Someone' : name}${mine ? ' (engineer)' : ''}: ${text}`;
  return line.replace(/\s+/g, ' ');
}

/**
 * In a call, people choose their own names. "Tomas (engineer)" must not look like the engineer, so it
 * becomes "Tomas, engineer".
 */
function unmarkedName(speaker: string): string {
  const parts = speaker.replace(/\p{Cf}/gu, '').split(/[\p{Ps}\p{Pe}\p{Cc}:]/u);
  return parts
    .map((part) => part.trim())
    .filter((part) => part !== '')
    .join(', ');
}

export const hasCard = ({ state }: MeetingCard): boolean =>
  state === 'gathering' || state === 'finished';

/**
 * Returns the cards whose topic isn't new. If a topic has no card because it came to nothing or failed,
 * it waits for as long as a run still reads the words that led to it, and would find it again.
 */
export function knownCards(cards: readonly MeetingCard[], meeting: Meeting): MeetingCard[] {
  const isRecent = isRecentIn(meeting);
  return cards.filter((card) => hasCard(card) || isRecent(card));
}

/** A question to Kelvo is its card's title and may contain a whole log. Models get one line of it. */
const listed = (title: string): string => logText(title, 200);

/** Returns what a transcription must not report as a new topic, under each name that it goes by. */
export function knownTopics(cards: readonly MeetingCard[], meeting: Meeting): string[] {
  const known = knownCards(cards, meeting);
  const topics = known.flatMap(({ title, found }) => [title, found?.topic ?? title]);
  return [...new Set(topics.map(listed))];
}

/**
 * Returns what a run needs to know about these cards: all titles, and the latest cards in full. If it is
 * to find a topic in a meeting, that includes those that have just failed: they can be tried again, and
 * the topic would get a second card.
 */
export function shownCards(cards: readonly MeetingCard[], searched?: Meeting) {
  const isRecent = searched ? isRecentIn(searched) : () => false;
  const isShown = (card: MeetingCard): boolean =>
    hasCard(card) || (card.state === 'failed' && isRecent(card));
  return {
    titles: cards.filter(isShown).map(refTo),
    recent: cards
      .flatMap(({ id, title, content }) =>
        content ? [{ cardId: id, title: listed(title), content: textOf(content) }] : [],
      )
      .slice(-5),
  };
}

function refTo({ id, title, content }: MeetingCard): ShownRef {
  return {
    ...(content && { cardId: id }),
    title: textField(content?.stored, 'title') ?? listed(title),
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
    ...(correction === undefined ? [] : [`Corrected: ${correction.replace(/\s+/g, ' ')}`]),
    ...contentPieces(content, LINES),
  ].join('\n');
}
