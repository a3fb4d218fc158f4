import type { CardContents, StoredCardPayload } from '../../../../src/data/memory/card.ts';
import { readContents } from '../../../../src/data/memory/cardContents.ts';
import type { StoredCard } from '../../../../src/data/memory/cardStore.ts';
import { textField } from '../../../../src/shared/input.ts';
import type { Problem } from '../problems.ts';

/** A card of one meeting as this page shows it, from the first sign of it on. */
export interface MeetingCard {
  /** Under which it is stored once it is finished; known before that. */
  readonly id: string;
  /** Kelvo noticed a topic, somebody put a question to the engineer, or the engineer asked Kelvo. */
  readonly reason: 'topic' | 'question' | 'request';
  readonly state: 'gathering' | 'finished' | 'empty' | 'failed';
  readonly title: string;
  /** Epoch milliseconds of what led to it. */
  readonly atMs: number;
  /** The words that led to it. */
  readonly quote: string;
  /** What the engineer can say before the card is there. */
  readonly say: string;
  readonly content?: CardContent | undefined;
  /** Why it failed, or why it is empty. */
  readonly problem?: Problem | undefined;
}

export interface CardContent extends CardContents {
  readonly type: StoredCardPayload['type'];
  /** The card in whose place it stands. */
  readonly supersedes?: string | undefined;
  /** What the engineer knows better. */
  readonly correction?: string | undefined;
  /** More on it, worked out when the engineer wished for it. */
  readonly detail?: CardContents | undefined;
  /** As it is stored: what is saved or asked about carries all of it. */
  readonly stored: Readonly<Record<string, unknown>>;
}

/** What is stored of a card beside what its run made: the page's own fields. */
interface PageFields {
  readonly atMs?: number;
  readonly triggerTranscript?: string;
  readonly directedQuestion?: string;
}

/** A finished card as it is stored. */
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

/** What a stored card says. The phone's cards and those of earlier builds lack some of it. */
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
 * The cards with a finished one in its place: where it was begun, or where the card stands that it
 * replaces. A list that is read must not move, so what was begun below stays unless it is the last.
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

/** The stored cards of a meeting, in the order in which they came up. */
export function readCards(stored: readonly StoredCard[]): MeetingCard[] {
  return stored.map(readCard).reduce<MeetingCard[]>(placed, []);
}
