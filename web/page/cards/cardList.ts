/*
 * Keeps one entry per card in the order of the cards it is given, and tracks which of them have
 * been scrolled into view. An observer reports visibility through `setSeen`, and the button counts
 * the listed cards that are in `unseen`. Both find a card by its element's id, which is the card's
 * id.
 */
import { el } from '../../../src/ui/elements.ts';
import { icon } from '../icons.ts';
import { type CardEntry, createCardEntry, type EntryContext } from './cardEntry.ts';
import type { LiveCards } from './liveCards.ts';
import type { MeetingCard } from './meetingCard.ts';

interface CardList {
  readonly element: HTMLElement;
  /** Announces cards below the part that is being read, and leads there. */
  readonly news: HTMLElement;
  show(cards: readonly MeetingCard[], context: EntryContext): void;
  focus(id: string): void;
}

interface CardListOptions extends Pick<LiveCards, 'unseen' | 'setSeen' | 'close'> {
  /** Returns whether this card is currently open. */
  isOpened(id: string): boolean;
  /** Closes the open card, so that the list is visible again. */
  goToList(): void;
}

/** The cards of a meeting, one below the other. */
export function createCardList({
  unseen,
  setSeen,
  isOpened,
  close,
  goToList,
}: CardListOptions): CardList {
  const element = el('div', { className: 'findings' });
  const entries = new Map<string, CardEntry>();
  const news = el('button', { type: 'button', className: 'button news', hidden: true });

  // Counts only cards that have an entry, so ids in `unseen` that aren't listed don't matter.
  const showNews = (): void => {
    const count = [...entries.keys()].filter((id) => unseen.has(id)).length;
    news.hidden = count === 0;
    news.replaceChildren(icon('unfold'), `${count} new card${count === 1 ? '' : 's'}`);
  };
  // A card counts as seen once a quarter of it is visible. It is no longer observed from then on,
  // so scrolling away doesn't make it unseen again.
  const seeing = new IntersectionObserver(
    (changes) => {
      for (const { target, isIntersecting } of changes) {
        if (isIntersecting) seeing.unobserve(target);
        setSeen(target.id, isIntersecting);
      }
    },
    { threshold: 0.25 },
  );
  const forget = (entry: CardEntry): void => {
    seeing.unobserve(entry.element);
    entry.element.remove();
  };
  news.addEventListener('click', () => {
    goToList();
    // Goes through the elements instead of the map, because their order is the one on the page.
    const first = [...element.children].find(({ id }) => unseen.has(id));
    first?.scrollIntoView({ block: 'nearest' });
    first?.querySelector('a')?.focus({ preventScroll: true });
  });

  /** While the user points at a card or uses the list by keyboard, it must not change. */
  const isInUse = (id: string): boolean =>
    isOpened(id) || element.matches(':hover, :has(:focus-visible)');

  return {
    element,
    news,
    show(cards, context) {
      const last = cards.at(-1);
      // A topic that led to nothing is closed instead of shown, and the list stays as it is in
      // this call. If the list is in use, the card is shown as empty.
      if (last?.state === 'empty' && last.reason === 'topic' && !isInUse(last.id)) {
        close(last.id);
        return;
      }
      const ids = new Set(cards.map(({ id }) => id));
      for (const [id, entry] of entries) {
        if (ids.has(id)) continue;
        forget(entry);
        entries.delete(id);
      }
      cards.forEach((card, index) => {
        let entry = entries.get(card.id);
        if (!entry) {
          entry = createCardEntry();
          // The id must be set before observing, since the observer's callback passes it on.
          entry.element.id = card.id;
          entries.set(card.id, entry);
          seeing.observe(entry.element);
        }
        entry.show(card, context);
        const { children } = element;
        // An element already in its place isn't touched, because inserting it again would take the
        // focus from a link inside it.
        if (children[index] !== entry.element)
          element.insertBefore(entry.element, children[index] ?? null);
      });
      showNews();
    },
    // Does nothing if the card is no longer in the list.
    focus: (id) => entries.get(id)?.link.focus({ preventScroll: true }),
  };
}
