import type { CardContents, CardDiagram, CardSection } from '../../../src/data/memory/card.ts';
import { type CardForm, contentPieces } from '../../../src/data/memory/cardContents.ts';
import { el } from '../../../src/ui/elements.ts';
import { markdown, wordsOf } from '../markdown.ts';
import type { MeetingCard } from './meetingCard.ts';
import { sourceLabel } from './sources.ts';

const TYPES = {
  context: 'Background',
  comparison: 'Comparison',
  investigation: 'To check',
} as const;

/** Returns the type of a card, shown above its title. */
export function kindOf({ reason, content }: MeetingCard): string {
  if (content?.supersedes !== undefined) return 'Updated';
  if (reason === 'question') return 'You were asked';
  if (reason === 'request') return 'You asked';
  return content ? TYPES[content.type] : '';
}

export function points(items: readonly string[]): HTMLElement {
  return el('ul', { className: 'points' }, ...items.map(point));
}

const isCode = (item: string): boolean => item.includes('```');

/** Code is shown without a bullet point. */
function point(item: string): HTMLElement {
  return isCode(item)
    ? el('li', { className: 'code' }, ...markdown(item))
    : el('li', {}, ...wordsOf(item));
}

function sectionView({ heading, source, items }: CardSection): HTMLElement {
  const label = sourceLabel(source);
  return el(
    'section',
    { className: 'section' },
    (heading !== undefined || label !== '') &&
      el('h3', {}, heading !== undefined && el('span', {}, heading), ' ', label),
    items.length > 0 && points(items),
  );
}

function diagramView({ label, content }: CardDiagram): HTMLElement {
  return el(
    'figure',
    { className: 'diagram' },
    label !== undefined && el('figcaption', {}, label),
    el('pre', { tabIndex: 0, ariaLabel: label ?? 'Diagram' }, content),
  );
}

/** A comparison comes first. */
const VIEWS: CardForm<HTMLElement> = {
  sideBySideDiagrams: ({ left, right }) => [
    el('div', { className: 'pair' }, diagramView(left), diagramView(right)),
  ],
  sections: (sections) => sections.map(sectionView),
  diagrams: (diagrams) => diagrams.map(diagramView),
};

/** Returns the contents of a card, of its detail, or of an answer in its thread. */
export function contentViews(contents: CardContents): HTMLElement[] {
  return contentPieces(contents, VIEWS);
}

export function correctedView(correction: string): HTMLElement {
  return el(
    'p',
    { className: 'corrected' },
    el('strong', {}, 'You corrected this:'),
    ` ${correction}`,
  );
}

/** A line to say aloud, and where it comes from. */
export function sayView(text: string, source = ''): HTMLElement {
  const label = ['You can say', source].filter(Boolean).join(' · ');
  return el('p', { className: 'say' }, el('span', {}, label), ...wordsOf(text));
}

/**
 * If the card answers a question to the engineer, its first section is what they can say, unless the
 * model wrote a list or code. Returns that and the other sections.
 */
export function splitAnswer(
  reason: MeetingCard['reason'],
  { sections }: CardContents,
): { readonly answer?: CardSection; readonly others: CardSection[] } {
  const [answer, ...others] = sections;
  return reason === 'question' && answer && canBeSaid(answer)
    ? { answer, others }
    : { others: sections };
}

const canBeSaid = ({ items }: CardSection): boolean =>
  items.length > 0 && items.length <= 2 && !items.some(isCode);
