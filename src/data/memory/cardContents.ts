import { asRecord, recordsOf, textField, textsOf } from '../../shared/input.ts';
import { type CardContents, type CardDiagram, type CardSection, SECTION_SOURCES } from './card.ts';

/**
 * Reads the contents of cards, whether they come from the page, the phone, a model or an earlier
 * version, and turns them into text and views. No other code does either. Values of the wrong type are
 * left out.
 */

type EveryKind = Required<CardContents>;
type Kind = keyof EveryKind;

export function readContents(card: unknown): CardContents {
  const { sections, diagrams, sideBySideDiagrams } = asRecord(card);
  const drawn = readDiagrams(diagrams);
  const left = readDiagram(asRecord(sideBySideDiagrams)['left']);
  const right = readDiagram(asRecord(sideBySideDiagrams)['right']);
  const contents: { [Each in Kind]: EveryKind[Each] | undefined } = {
    sections: recordsOf(sections).map(readSourcedSection),
    diagrams: drawn.length > 0 ? drawn : undefined,
    sideBySideDiagrams: left && right && { left, right },
  };
  const present = Object.entries(contents).filter(([, content]) => content !== undefined);
  return Object.fromEntries(present) as unknown as CardContents;
}

function readSourcedSection(value: unknown): CardSection {
  const source = SECTION_SOURCES.find((one) => one === asRecord(value)['source']);
  return { ...readSection(value), ...(source && { source }) };
}

/** Leaves out the source, which only a run can confirm. */
export function readSection(value: unknown): CardSection {
  const heading = textField(value, 'heading');
  const items = textsOf(asRecord(value)['items']).filter(isFilled);
  return isFilled(heading) ? { heading, items } : { items };
}

export function readDiagrams(value: unknown): CardDiagram[] {
  return recordsOf(value)
    .map(readDiagram)
    .filter((diagram) => diagram !== undefined);
}

/** Models that have nothing to say may write "-". */
const isFilled = (text: string | undefined): text is string =>
  text !== undefined && /[^\s\p{P}\p{Cf}]/u.test(text);

/** Returns undefined if there is nothing to draw. */
function readDiagram(value: unknown): CardDiagram | undefined {
  const content = textField(value, 'content');
  if (!isFilled(content)) return undefined;
  const label = textField(value, 'label');
  return label === undefined ? { content } : { label, content };
}

/** What text or a view shows of each kind of content, in the order in which they are listed here. */
export type CardForm<Piece> = {
  readonly [Each in Kind]: (content: EveryKind[Each]) => readonly Piece[];
};

/** For a kind that a form doesn't show. */
export const leftOut = (): [] => [];

export function contentPieces<Piece>(contents: Partial<EveryKind>, form: CardForm<Piece>): Piece[] {
  const piecesOf = <Each extends Kind>(kind: Each): readonly Piece[] => {
    const content = contents[kind];
    return content ? form[kind](content) : [];
  };
  return (Object.keys(form) as Kind[]).flatMap(piecesOf);
}

const POINTS: CardForm<string> = {
  sections: (sections) => sections.flatMap(({ items }) => items),
  diagrams: leftOut,
  sideBySideDiagrams: leftOut,
};

/** Returns the main points of a card, for use as the answer to a question or as one line of a list. */
export function pointsOf(contents: CardContents): string[] {
  return contentPieces(contents, POINTS);
}

const SUBSTANCE: CardForm<unknown> = {
  sections: POINTS.sections,
  diagrams: (diagrams) => diagrams,
  sideBySideDiagrams: (pair) => [pair],
};

/** Returns false for a card with nothing but a title and headings. */
export function hasContents(contents: CardContents): boolean {
  return contentPieces(contents, SUBSTANCE).length > 0;
}
