import { correctionOf } from '../../data/memory/card.ts';
import {
  type CardForm,
  contentPieces,
  leftOut,
  readContents,
} from '../../data/memory/cardContents.ts';
import { textField, type UnknownRecord } from '../../shared/input.ts';
import { onOneLine } from './archive.ts';
import type { MeetingIndexEntry } from './meetingIndex.ts';

/**
 * Increase this with every change to the result of `meetingDoc`, so that stored documents are made
 * again.
 */
export const DOC_FORMAT = 2;

/** Returns everything by which a search can find the meeting. The cards must be sorted oldest first. */
export function meetingDoc(
  { title, analysis }: MeetingIndexEntry,
  cards: readonly UnknownRecord[],
): string {
  return [
    title,
    ...(analysis
      ? [
          analysis.summary,
          analysis.shortSummary,
          ...analysis.topics.flatMap((topic) => [topic.name, topic.summary]),
          ...analysis.decisions.flatMap(({ decision, context }) => [decision, context]),
          ...analysis.actions.flatMap(({ action, owner }) => [action, owner]),
          ...analysis.openQuestions.map(({ text }) => text),
        ]
      : []),
    ...cards.map(cardText),
  ]
    .filter((piece) => piece.trim() !== '')
    .join('\n');
}

/** Returns the text of a card: its title, its correction, its headings and its items. */
export function cardText(card: UnknownRecord): string {
  return [textField(card, 'title'), correctionLine(card), ...contentWords(card)]
    .filter((piece) => piece !== undefined)
    .join('\n');
}

/**
 * Shown before the text of a card. Without it, a claim that was corrected would come back as a source.
 */
export function correctionLine(card: UnknownRecord): string | undefined {
  const correction = correctionOf(card);
  return (
    correction &&
    `Corrected by the engineer, whatever else this card says: ${onOneLine(correction.note)}`
  );
}

const WORDS: CardForm<string | undefined> = {
  sections: (sections) => sections.flatMap(({ heading, items }) => [heading, ...items]),
  diagrams: leftOut,
  sideBySideDiagrams: leftOut,
};

/** Returns the text of a card without its title, or the text of its detail. */
export function contentWords(card: unknown): (string | undefined)[] {
  return contentPieces(readContents(card), WORDS);
}
