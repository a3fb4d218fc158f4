import { correctionOf } from '../../data/memory/card.ts';
import {
  type CardForm,
  contentPieces,
  leftOut,
  readContents,
} from '../../data/memory/cardContents.ts';
import { textField, type UnknownRecord } from '../../shared/input.ts';
import type { MeetingIndexEntry } from './meetingIndex.ts';

/** Raise it with every change to what `meetingDoc` gives: stored documents are then made anew. */
export const DOC_FORMAT = 2;

/** Everything by which a search finds the meeting. The cards come oldest first. */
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

/** The words of a card: its title, how it was corrected, headings and items. */
export function cardText(card: UnknownRecord): string {
  return [textField(card, 'title'), correctionLine(card), ...contentWords(card)]
    .filter((piece) => piece !== undefined)
    .join('\n');
}

/** Stands before what the card says: without it, a claim that was put right would come back as a source. */
export function correctionLine(card: UnknownRecord): string | undefined {
  const correction = correctionOf(card);
  return (
    correction && `Corrected by the engineer, whatever else this card says: ${correction.note}`
  );
}

const WORDS: CardForm<string | undefined> = {
  sections: (sections) => sections.flatMap(({ heading, items }) => [heading, ...items]),
  diagrams: leftOut,
  sideBySideDiagrams: leftOut,
};

/** The words of a card below its title, or of its detail. */
export function contentWords(card: unknown): (string | undefined)[] {
  return contentPieces(readContents(card), WORDS);
}
