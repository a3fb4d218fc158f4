import { asRecord, textField } from '../../shared/input.ts';

/**
 * What a section of a card may name as what it rests on, in the order in which the model is offered
 * them.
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
 * What the run that built a card did, by which the card's claims are judged. Read when the card is
 * emitted: the run may still call tools or attach a frame before that.
 */
export interface CardSourceEvidence {
  /** By short or full name, from the moment a call started. */
  readonly calledTools: Iterable<string>;
  /** Whether the model sees a frame of the shared screen. */
  readonly frameAttached: boolean;
  /** Told of each label that was claimed without ground. */
  readonly onReject?: ((label: SectionSource) => void) | undefined;
}

export const CARD_TYPES = ['context', 'comparison', 'investigation'] as const;

export interface CardSection {
  heading?: string;
  /** Light emphasis marks (`**` and `*`) stay in the text. */
  items: string[];
  /** Only when the run that built the card earned it. */
  source?: SectionSource;
}

export interface CardDiagram {
  label?: string;
  content: string;
}

/** What a card says below its title. Each text and view made from cards deals with each of these. */
export interface CardContents {
  sections: CardSection[];
  diagrams?: CardDiagram[];
  sideBySideDiagrams?: { left: CardDiagram; right: CardDiagram };
}

/** A card as a run emits it, before anybody stored it. */
export interface SurfacingCardPayload extends CardContents {
  type: (typeof CARD_TYPES)[number];
  title: string;
  /** Id of an earlier card of the meeting that this one corrects and replaces. */
  supersedes?: string;
}

/** A card as it is stored. Cards of earlier builds and of the phone may lack members or have more. */
export interface StoredCardPayload extends SurfacingCardPayload {
  /** "srf_" or "ask_" and the run's request id, or the id of a phone exchange. */
  id: string;
  affectsUser?: boolean;
  /** The engineer asked for it with `requestedQuery`. */
  isRequested?: boolean;
  requestedQuery?: string;
  correctedByUser?: { note: string; at: string };
}

/** How a stored card was corrected; none for one that stands as it was made. */
export function correctionOf(card: unknown): StoredCardPayload['correctedByUser'] {
  const correction = asRecord(card)['correctedByUser'];
  const note = textField(correction, 'note');
  return note ? { note, at: textField(correction, 'at') ?? '' } : undefined;
}
