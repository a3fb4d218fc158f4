import { followEnd } from '../followEnd.ts';
import { icon } from '../icons.ts';
import { el } from '../ui.ts';
import { type CardEntry, createCardEntry, type EntryContext } from './cardEntry.ts';
import type { MeetingCard } from './meetingCard.ts';

export interface CardList {
  readonly element: HTMLElement;
  /** Announces cards below the part that is being read, and leads there. */
  readonly news: HTMLElement;
  show(cards: readonly MeetingCard[], context: EntryContext): void;
  focus(id: string): void;
}

interface CardListOptions {
  /** Returns whether this card is currently open. */
  isOpened(id: string): boolean;
  /** Removes an empty card. */
  close(id: string): void;
  /** Closes the open card, so that the list is visible again. */
  goToList(): void;
}

/** The cards of a meeting, one below the other. */
export function createCardList(
  scroller: HTMLElement,
  { isOpened, close, goToList }: CardListOptions,
): CardList {
  const element = el('div', { className: 'findings' });
  const entries = new Map<string, CardEntry>();
  const unseen = new Set<Element>();
  const news = el('button', { type: 'button', className: 'button news', hidden: true });

  const showNews = (): void => {
    const count = unseen.size;
    news.hidden = count === 0;
    news.replaceChildren(icon('unfold'), `${count} new card${count === 1 ? '' : 's'}`);
  };
  const seeing = new IntersectionObserver(
    (changes) => {
      for (const { target, isIntersecting } of changes) {
        if (isIntersecting) {
          unseen.delete(target);
          seeing.unobserve(target);
        } else unseen.add(target);
      }
      showNews();
    },
    { root: scroller, threshold: 0.5 },
  );
  const forget = (entry: CardEntry): void => {
    seeing.unobserve(entry.element);
    unseen.delete(entry.element);
    entry.element.remove();
    showNews();
  };
  news.addEventListener('click', () => {
    goToList();
    const [first] = unseen;
    first?.scrollIntoView({ block: 'nearest' });
    first?.querySelector('a')?.focus({ preventScroll: true });
  });
  // Its own button isn't shown; this one counts instead.
  followEnd(scroller, element, '');

  /** While the user points at a card or uses the list by keyboard, it must not change. */
  const isInUse = (id: string): boolean => isOpened(id) || element.matches(':hover, :focus-within');

  return {
    element,
    news,
    show(cards, context) {
      const last = cards.at(-1);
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
          entries.set(card.id, entry);
          seeing.observe(entry.element);
        }
        entry.show(card, context);
        const { children } = element;
        if (children[index] !== entry.element)
          element.insertBefore(entry.element, children[index] ?? null);
      });
    },
    focus: (id) => entries.get(id)?.link.focus({ preventScroll: true }),
  };
}
