import type { MeetingId } from '../../shared/ids.ts';
import { jaccard, tokenize } from '../pacedReplay/scoreCards.ts';

export interface ScorerCard {
  readonly cardId: string;
  readonly meetingId: MeetingId;
  /** In epoch milliseconds, like the times of the utterances. */
  readonly surfacedTsMs: number;
  readonly text: string;
}

export interface ScorerUtterance {
  readonly text: string;
  /** Whether it was spoken on the engineer's own channel. */
  readonly isZarn: boolean;
  readonly tsMs: number;
}

interface EchoRules {
  /** How long after a card an utterance still counts as repeating it. */
  readonly windowMs: number;
  readonly minSharedTerms: number;
  /** The share of terms that must match, on the side with fewer terms. */
  readonly threshold: number;
  readonly strictMinSharedTerms: number;
  readonly strictMinUtteranceTerms: number;
}

type SpokeItAloudOptions = Partial<EchoRules> & { readonly tokenize?: typeof tokenize };

/** A card that the engineer repeated aloud, which shows that it was useful. */
interface SpokenCard {
  readonly cardId: string;
  readonly meetingId: MeetingId;
  readonly cardSurfacedTsMs: number;
  readonly utteranceTsMs: number;
  readonly lagMs: number;
  readonly containment: number;
  readonly matchedTerms: readonly string[];
  readonly utteranceText: string;
  readonly cardTerms: number;
  readonly utteranceTerms: number;
  readonly jaccard: number;
  /** Whether the match is more than a fragment. Two words can be enough for a containment of 1. */
  readonly strict: boolean;
}

export interface SpokeItAloud {
  readonly meetingId: MeetingId;
  readonly hits: readonly SpokenCard[];
  readonly cardsConsidered: number;
  readonly userUtterancesConsidered: number;
  readonly utterancesTotal: number;
  readonly cardsSpokenAloud: number;
  readonly cardsSpokenAloudStrict: number;
  readonly options: EchoRules;
}

/** Finds the cards that the engineer repeated aloud soon after they appeared. */
export function scoreSpokeItAloud(
  meetingId: MeetingId,
  cards: readonly ScorerCard[],
  utterances: readonly ScorerUtterance[],
  { tokenize: termsOf = tokenize, ...overrides }: SpokeItAloudOptions = {},
): SpokeItAloud {
  const options: EchoRules = {
    windowMs: 60_000,
    minSharedTerms: 2,
    threshold: 0.5,
    strictMinSharedTerms: 3,
    strictMinUtteranceTerms: 6,
    ...overrides,
  };
  const own = utterances
    .filter(({ isZarn, text }) => isZarn && text.trim() !== '')
    .map((utterance) => ({ utterance, terms: termsOf(utterance.text) }))
    .toSorted((a, b) => a.utterance.tsMs - b.utterance.tsMs);

  const hits = cards.flatMap((card) => {
    const terms = termsOf(card.text);
    let best: SpokenCard | undefined;
    for (const candidate of own) {
      const echo = echoOf(card, terms, candidate.utterance, candidate.terms, options);
      if (echo && echo.containment > (best?.containment ?? 0)) best = echo;
    }
    return best ?? [];
  });
  const distinct = (some: readonly SpokenCard[]) => new Set(some.map(({ cardId }) => cardId)).size;
  return {
    meetingId,
    hits,
    cardsConsidered: cards.length,
    userUtterancesConsidered: own.length,
    utterancesTotal: utterances.length,
    cardsSpokenAloud: distinct(hits),
    cardsSpokenAloudStrict: distinct(hits.filter(({ strict }) => strict)),
    options,
  };
}

function echoOf(
  { cardId, meetingId, surfacedTsMs }: ScorerCard,
  cardTerms: ReadonlySet<string>,
  { text, tsMs }: ScorerUtterance,
  terms: ReadonlySet<string>,
  rules: EchoRules,
): SpokenCard | undefined {
  const lagMs = tsMs - surfacedTsMs;
  if (lagMs <= 0 || lagMs > rules.windowMs) return undefined;
  const matchedTerms = [...terms].filter((term) => cardTerms.has(term)).toSorted();
  const shared = matchedTerms.length;
  const containment = shared / Math.min(cardTerms.size, terms.size);
  if (shared === 0 || shared < rules.minSharedTerms || containment < rules.threshold) {
    return undefined;
  }
  return {
    cardId,
    meetingId,
    cardSurfacedTsMs: surfacedTsMs,
    utteranceTsMs: tsMs,
    lagMs,
    containment,
    matchedTerms,
    utteranceText: text,
    cardTerms: cardTerms.size,
    utteranceTerms: terms.size,
    jaccard: jaccard(cardTerms, terms),
    strict: shared >= rules.strictMinSharedTerms && terms.size >= rules.strictMinUtteranceTerms,
  };
}
