import type { CardContents, StoredCardPayload } from '../../../src/data/memory/card.ts';
import { readContents } from '../../../src/data/memory/cardContents.ts';
import type { StoredCard } from '../../../src/data/memory/cardStore.ts';
import { textField } from '../../../src/shared/input.ts';
import type { Problem } from '../problems.ts';
import type { Verdict } from '../scribe.ts';

/** A card of a meeting as this page shows it, from the first sign of it. */
export interface MeetingCard {
  /** The id under which it will be stored, known from the start. */
  readonly id: string;
  /** Kelvo noticed a topic, somebody asked the engineer a question, or the engineer asked Kelvo. */
  readonly reason: 'topic' | 'question' | 'request';
  readonly state: 'gathering' | 'finished' | 'empty' | 'failed';
  readonly title: string;
  /** When the words that led to it were said, in epoch milliseconds. */
  readonly atMs: number;
  /** The words that led to it. */
  readonly quote: string;
  /** What was found in these words. Undefined if the engineer asked, and for past meetings. */
  readonly found?: Partial<Verdict> | undefined;
  /** What the engineer can say before the card is ready. */
  readonly say: string;
  readonly content?: CardContent | undefined;
  /** Why it failed, or why it is empty. */
  readonly problem?: Problem | undefined;
}

export interface CardContent extends CardContents {
  readonly type: StoredCardPayload['type'];
  /** The card that it replaces. */
  readonly supersedes?: string | undefined;
  /** The engineer's correction. */
  readonly correction?: string | undefined;
  /** More detail, worked out at the engineer's request. */
  readonly detail?: CardContents | undefined;
  /** As stored. Anything that is saved or asked about includes all of it. */
  readonly stored: Readonly<Record<string, unknown>>;
}

/** The page's own fields, stored in addition to what the card's run made. */
interface PageFields {
  readonly atMs?: number;
  readonly triggerTranscript?: string;
  readonly directedQuestion?: string;
}

/** Returns a finished card in the form in which it is stored. */
export function storedFields(
  { id, reason, title, atMs, quote }: MeetingCard,
  card: object,
  more: object = {},
): Readonly<Record<string, unknown>> {
  const own: PageFields = {
    atMs,
    ...(quote !== '' && { triggerTranscript: quote }),
    ...(reason === 'question' && { directedQuestion: title }),
  };
  return {
    ...card,
    ...more,
    ...own,
    ...(reason === 'request' && { isRequested: true, requestedQuery: title }),
    id,
  };
}

/** Reads a stored card. Cards from the phone and from earlier versions lack some fields. */
function readCard({ card, detail, createdAt }: StoredCard): MeetingCard {
  const text = (name: string): string => textField(card, name)?.trim() ?? '';
  const question = text('directedQuestion');
  const { atMs } = card;
  return {
    id: text('id'),
    reason: question ? 'question' : card['isRequested'] === true ? 'request' : 'topic',
    state: 'finished',
    title: question || text('requestedQuery') || text('title') || 'A card',
    atMs: typeof atMs === 'number' ? atMs : Date.parse(createdAt),
    quote: text('triggerTranscript'),
    say: '',
    content: readContent(card, detail),
  };
}

export function readContent(
  card: Readonly<Record<string, unknown>>,
  detail?: unknown,
): CardContent {
  const type = (['comparison', 'investigation'] as const).find((one) => one === card['type']);
  return {
    type: type ?? 'context',
    ...readContents(card),
    supersedes: textField(card, 'supersedes'),
    correction: textField(card['correctedByUser'], 'note'),
    detail: detail ? readContents(detail) : undefined,
    stored: card,
  };
}

/**
 * Returns the cards including a finished one: where it was started, or in place of the card that it
 * replaces. A list that is being read must not move, so a card that was started further down stays
 * there unless it is the last.
 */
export function placed(cards: readonly MeetingCard[], finished: MeetingCard): MeetingCard[] {
  const begun = cards.findIndex(({ id }) => id === finished.id);
  const replaced = cards.findIndex(({ id }) => id === finished.content?.supersedes);
  if (replaced < 0) return begun < 0 ? [...cards, finished] : cards.with(begun, finished);
  const updated = cards.with(replaced, finished);
  const left = cards[begun];
  if (!left) return updated;
  if (begun === cards.length - 1) return updated.slice(0, -1);
  const problem = { text: 'The card about it is updated.', isInSettings: false };
  return updated.with(begun, { ...left, id: `${left.id}-begun`, state: 'empty', problem });
}

/** Returns the stored cards of a meeting, in the order in which they came up. */
export function readCards(stored: readonly StoredCard[]): MeetingCard[] {
  return stored.map(readCard).reduce<MeetingCard[]>(placed, []);
}
