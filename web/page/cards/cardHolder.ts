import { el, fill } from '../../../src/ui/elements.ts';
import { icon } from '../icons.ts';
import type { Session } from '../session.ts';
import type { EntryContext } from './cardEntry.ts';
import type { MeetingCard } from './meetingCard.ts';
import { type CardPlace, createOpenedCard, type OpenedCard } from './openedCard.ts';

/** Leads back to where the card was opened. */
export interface Back {
  readonly href: string;
  readonly label: string;
}

/** Shows an opened card on a stage that normally shows something else. */
interface CardHolder {
  /** The id of the card that is currently open. */
  readonly opened: string | undefined;
  open(card: MeetingCard, context: EntryContext, place: CardPlace, back: Back): void;
  /** Releases the stage, which shows its previous content unchanged. */
  close(): void;
}

export function createCardHolder(
  session: Session,
  stage: HTMLElement,
  foot: HTMLElement,
): CardHolder {
  const scroller = el('div', { className: 'scroll', tabIndex: 0, hidden: true });
  scroller.role = 'region';
  const line = el('div', { hidden: true });
  stage.after(scroller);
  foot.append(line);
  /** The conversation about each card continues while another one is visible. */
  const cards = new Map<string, OpenedCard>();
  let opened: string | undefined;
  const backLink = el('a', { className: 'button plain back' });

  const setOpen = (isOpen: boolean): void => {
    stage.hidden = isOpen;
    scroller.hidden = !isOpen;
    line.hidden = !isOpen;
  };

  document.addEventListener('keydown', ({ key, isComposing }) => {
    if (key !== 'Escape' || isComposing || !opened || !scroller.checkVisibility()) return;
    if (document.querySelector('dialog[open]') || cards.get(opened)?.closeLast()) return;
    location.hash = backLink.hash;
  });

  return {
    get opened() {
      return opened;
    },
    open(card, context, place, { href, label }) {
      const { id, title } = card;
      scroller.ariaLabel = title;
      backLink.href = href;
      fill(backLink, icon('back'), label);
      const view = cards.get(id) ?? createOpenedCard(session, card, place);
      cards.set(id, view);
      view.show(card, context);
      if (opened === id) return;
      opened = id;
      scroller.replaceChildren(backLink, view.element);
      line.replaceChildren(view.askLine);
      setOpen(true);
      scroller.scrollTop = 0;
      scroller.focus();
    },
    close() {
      opened = undefined;
      setOpen(false);
    },
  };
}
