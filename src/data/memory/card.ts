import { asRecord, textField } from '../../shared/input.ts';

/**
 * The sources that a section of a card may name, in the order in which they are offered to the model.
 */
export const SECTION_SOURCES = [
  'transcript',
  'screen',
  'jira',
  'confluence',
  'slack',
  'figma',
  'repo',
  'archive',
  'memory',
  'inferred',
] as const;

export type SectionSource = (typeof SECTION_SOURCES)[number];

/**
 * What the run that makes a card has done, to check the card's claims. Read when the card is delivered,
 * because the run may call tools or attach a frame until then.
 */
export interface CardSourceEvidence {
  /** By short or full name. Includes a tool as soon as a call has started. */
  readonly calledTools: Iterable<string>;
  /** Whether the model sees a frame of the shared screen. */
  readonly frameAttached: boolean;
  /** Called with each source that the card named without having used it. */
  readonly onReject?: ((label: SectionSource) => void) | undefined;
}

export const CARD_TYPES = ['context', 'comparison', 'investigation'] as const;

export interface CardSection {
  heading?: string;
  /** Simple emphasis (`**` and `*`) stays in the text. */
  items: string[];
  /** Only set if the run that made the card really used this source. */
  source?: SectionSource;
}

export interface CardDiagram {
  label?: string;
  content: string;
}

/**
 * The contents of a card without its title. Every text and view made from cards has to handle each of
 * these.
 */
export interface CardContents {
  sections: CardSection[];
  diagrams?: CardDiagram[];
  sideBySideDiagrams?: { left: CardDiagram; right: CardDiagram };
}

/** A card as delivered by a run, before it is stored. */
export interface SurfacingCardPayload extends CardContents {
  type: (typeof CARD_TYPES)[number];
  title: string;
  /** The id of an earlier card of the meeting that this one corrects and replaces. */
  supersedes?: string;
}

/**
 * A card as it is stored. Cards from earlier versions and from the phone may have fewer or more fields.
 */
export interface StoredCardPayload extends SurfacingCardPayload {
  /** "srf_" or "ask_" followed by the run's request id, or the id of an exchange on the phone. */
  id: string;
  affectsUser?: boolean;
  /** The engineer requested it with `requestedQuery`. */
  isRequested?: boolean;
  requestedQuery?: string;
  correctedByUser?: { note: string; at: string };
}

/** Returns how a stored card was corrected, or undefined if it wasn't. */
export function correctionOf(card: unknown): StoredCardPayload['correctedByUser'] {
  const correction = asRecord(card)['correctedByUser'];
  const note = textField(correction, 'note');
  return note ? { note, at: textField(correction, 'at') ?? '' } : undefined;
}
