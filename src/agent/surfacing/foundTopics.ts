import type { SurfacedRef } from '../../data/prompts/surfacedRefs.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import { comparableText } from '../asr/comparableText.ts';
import type { SurfacingStep } from './surfacingEvents.ts';

/** What the runs of one meeting have found, whatever became of it. The page only knows its cards. */
export interface FoundTopics {
  /** Takes in each step of a run. */
  note(cardId: string, transcriptWindow: string, step: SurfacingStep): void;
  /**
   * Adds what was found in the words that the window still contains to the cards that the page has sent,
   * and forgets the rest: if the same words are said again, they may deserve another card.
   */
  addTo(cards: readonly SurfacedRef[], transcriptWindow: string): SurfacedRef[];
}

interface Found {
  readonly ref: SurfacedRef;
  /** Models don't always quote exactly, so the window can't show whether it still contains the words. */
  readonly isInexact: boolean;
  readonly atMs: number;
  /** There is no card, so it may be found again, unless the page lists it as one that can be tried again. */
  readonly hasFailed?: boolean;
}

/** How long something without exact words counts. Windows usually go back this far. */
const INEXACT_MS = 5 * 60_000;

function createFoundTopics(): FoundTopics {
  const found = new Map<string, Found>();
  return {
    note(cardId, transcriptWindow, step) {
      if (step.type === 'topic_detected') {
        const { topic, triggerPhrase, directedQuestion } = step.data;
        const ref = {
          title: directedQuestion ?? topic,
          topic,
          ...(triggerPhrase && { triggerPhrase }),
          ...(directedQuestion && { directedQuestion }),
        };
        const isInexact = !isQuotedIn(transcriptWindow, ref);
        found.set(cardId, { ref, isInexact, atMs: Date.now() });
      }
      const known = found.get(cardId);
      if (known && step.type === 'error') found.set(cardId, { ...known, hasFailed: true });
      if (known && step.type === 'complete' && step.data) {
        const { title } = step.data.card;
        found.set(cardId, { ...known, ref: { ...known.ref, cardId, title } });
      }
    },
    addTo(cards, transcriptWindow) {
      for (const [cardId, { ref, isInexact, atMs }] of found) {
        const isStillRead = isInexact
          ? Date.now() - atMs < INEXACT_MS
          : isQuotedIn(transcriptWindow, ref);
        if (!isStillRead) found.delete(cardId);
      }
      const rest = new Map(found);
      const all = cards.map((card) => {
        const [cardId = '', known] =
          [...rest].find(([id, { ref }]) => id === card.cardId || ref.title === card.title) ?? [];
        rest.delete(cardId);
        return { ...known?.ref, ...card };
      });
      const others = [...rest.values()].filter(({ hasFailed }) => !hasFailed);
      return [...all, ...others.map(({ ref }) => ref)];
    },
  };
}

function isQuotedIn(
  transcriptWindow: string,
  { triggerPhrase = '', directedQuestion = '' }: SurfacedRef,
): boolean {
  const spoken = transcriptWindow.split('\n').map((line) => line.replace(/^[^:]*:/, ''));
  const words = ` ${comparableText(spoken.join(' '))} `;
  return [triggerPhrase, directedQuestion]
    .map(comparableText)
    .some((quote) => quote !== '' && words.includes(` ${quote} `));
}

/** Returns what has been found in the current meeting. Another meeting, or another user's, starts empty. */
export function createFoundTopicsSlot() {
  let current: { key: string; topics: FoundTopics } | undefined;
  return (userId: UserId | undefined, meetingId: MeetingId | undefined): FoundTopics => {
    const key = JSON.stringify([userId, meetingId]);
    if (current?.key !== key) current = { key, topics: createFoundTopics() };
    return current.topics;
  };
}
