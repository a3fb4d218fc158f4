/*
 * Judges a run's cards against the moments that an oracle marked in the same meeting. `score`
 * reduces each card and each moment to a set of telling words, pairs them by time and by the
 * overlap of those sets, and derives every rate from the pairs. Nothing here reads files or keeps
 * state between calls, so the same input gives the same score.
 */
import type { SurfacingCardPayload } from '../../data/memory/card.ts';
import { type CardForm, contentPieces, leftOut } from '../../data/memory/cardContents.ts';
import { shareOf } from '../../shared/figures.ts';
import type { SurfaceableMoment } from '../recordings/oracleAnnotation.ts';

/** A card from a run, and when it was delivered. */
export interface RunCard {
  readonly tsMs: number;
  readonly card: SurfacingCardPayload;
}

export interface CardLatency {
  readonly cardIndex: number;
  readonly momentId: string;
  readonly cardTsMs: number;
  readonly onsetTsMs: number;
  /** Negative if the card came before its moment. */
  readonly latencyMs: number;
  /**
   * Stricter than matching: the grace periods don't count here.
   */
  readonly liveWhenDelivered: boolean;
}

export interface RunScore {
  readonly precision: number;
  readonly recall: number;
  /**
   * Cards without a moment. Its counterpart, underSurface, counts moments without a card.
   */
  readonly overSurface: number;
  readonly underSurface: number;
  readonly liveWhenDeliveredRate: number;
  readonly latencies: readonly CardLatency[];
}

export interface ScoreOptions {
  readonly topicalThreshold?: number;
  readonly earlyGraceMs?: number;
  readonly lateGraceMs?: number;
}

/**
 * Low, because a short title and a sentence about the same topic share few words.
 */
const TOPICAL_THRESHOLD = 0.12;
const EARLY_GRACE_MS = 5000;
const LATE_GRACE_MS = 15_000;

const STOPWORDS = new Set(
  'the a an and or but of to in on for with is are was were be been this that these those it its as at by from we you they he she i do does did how what why when where which will would should could can about into our your'.split(
    ' ',
  ),
);

/**
 * Matches cards with moments, and measures how soon each card came. In order of time, each card takes
 * the most similar moment that was live then and isn't taken.
 */
export function score(
  cards: readonly RunCard[],
  moments: readonly SurfaceableMoment[],
  options: ScoreOptions = {},
): RunScore {
  const {
    topicalThreshold = TOPICAL_THRESHOLD,
    earlyGraceMs = EARLY_GRACE_MS,
    lateGraceMs = LATE_GRACE_MS,
  } = options;
  // Holds the moments that are still free. Keyed by the object itself, so moments with equal ids
  // stay separate.
  const open = new Map(moments.map((moment) => [moment, tokenize(momentText(moment))]));
  // The index is taken before sorting, so it still refers to the caller's array.
  const inTime = cards
    .map(({ tsMs, card }, cardIndex) => ({ tsMs, cardIndex, tokens: tokenize(cardText(card)) }))
    .toSorted((a, b) => a.tsMs - b.tsMs);
  const latencies: CardLatency[] = [];
  for (const { tsMs, cardIndex, tokens } of inTime) {
    let best: { readonly moment: SurfaceableMoment; readonly likeness: number } | undefined;
    for (const [moment, momentTokens] of open) {
      const { onsetTsMs, endTsMs } = moment;
      // Both ends are inclusive. With the defaults, a moment from 10,000 to 20,000 accepts cards
      // from 5000 to 35,000.
      if (tsMs < onsetTsMs - earlyGraceMs || tsMs > endTsMs + lateGraceMs) continue;
      const likeness = jaccard(tokens, momentTokens);
      // On a tie the moment listed first wins, because a later one has to be strictly better.
      if (likeness >= topicalThreshold && likeness > (best?.likeness ?? -1)) {
        best = { moment, likeness };
      }
    }
    if (!best) continue;
    const { moment } = best;
    // A choice is final, even if a later card would have fitted this moment better.
    open.delete(moment);
    latencies.push({
      cardIndex,
      momentId: moment.id,
      cardTsMs: tsMs,
      onsetTsMs: moment.onsetTsMs,
      latencyMs: tsMs - moment.onsetTsMs,
      liveWhenDelivered: moment.onsetTsMs <= tsMs && tsMs <= moment.endTsMs,
    });
  }
  const matched = latencies.length;
  const live = latencies.filter(({ liveWhenDelivered }) => liveWhenDelivered).length;
  return {
    precision: shareOf(matched, cards.length),
    recall: shareOf(matched, moments.length),
    overSurface: cards.length - matched,
    underSurface: moments.length - matched,
    liveWhenDeliveredRate: shareOf(live, matched),
    latencies,
  };
}

/** Returns the words that can distinguish one topic from another. */
export function tokenize(text: string): ReadonlySet<string> {
  // Everything except ASCII letters and digits separates words, so "rate-limit" becomes two and an
  // accented letter splits its word.
  const words = text.toLowerCase().split(/[^a-z0-9]+/);
  return new Set(words.filter((word) => word.length >= 3 && !STOPWORDS.has(word)));
}

/** Returns the similarity of two sets, from 0 for nothing in common to 1 for equality. */
export function jaccard(a: ReadonlySet<string>, b: ReadonlySet<string>): number {
  const shared = [...a].filter((token) => b.has(token)).length;
  // For example, sets of 3 and 4 words that share 2 have 5 in all, a similarity of 0.4. Two empty
  // sets give 0 rather than 1, so texts without telling words don't match by that alone.
  const all = a.size + b.size - shared;
  return all === 0 ? 0 : shared / all;
}

const TOPIC: CardForm<string> = {
  sections: (sections) =>
    sections.flatMap(({ heading, items }) => (heading ? [heading, ...items] : items)),
  // An empty or missing label becomes an empty list, which flatMap removes.
  diagrams: (diagrams) => diagrams.flatMap(({ label }) => label || []),
  sideBySideDiagrams: leftOut,
};

export function cardText(card: SurfacingCardPayload): string {
  return [card.title, ...contentPieces(card, TOPIC)].join(' ');
}

export function momentText({ description, whyActionable }: SurfaceableMoment): string {
  return `${description} ${whyActionable}`;
}
