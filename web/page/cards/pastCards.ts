import type { MeetingId } from '../../../src/shared/ids.ts';
import { el } from '../../../src/ui/elements.ts';
import { note, toast } from '../../../src/ui/messages.ts';
import { call } from '../bridge.ts';
import { addressOf } from '../ownLinks.ts';
import type { PlaceContext } from '../place.ts';
import type { EntryContext } from './cardEntry.ts';
import { createCardHolder } from './cardHolder.ts';
import { type MeetingCard, readCards } from './meetingCard.ts';

/** The cards of past meetings. Each opens in place of its meeting's page. */
interface PastCards {
  /** Returns the meeting's cards as links: `address` followed by the card's id. */
  links(meetingId: MeetingId, address: string): Promise<HTMLElement[]>;
  /** Opens a card of the meeting. `back` leads to the meeting's page. */
  open(meetingId: MeetingId, cardId: string, back: string): void;
  /** Shows the meeting's page again, unchanged. */
  close(): void;
}

/** A stored card is finished, so nothing is being looked up for it. */
const FINISHED: EntryContext = {
  address: '',
  startedAt: 0,
  sources: [],
  tryAgain: () => undefined,
};

export function createPastCards(
  context: PlaceContext,
  stage: HTMLElement,
  foot: HTMLElement,
): PastCards {
  const { bridge, account, cards: liveCards } = context;
  const holder = createCardHolder(context, stage, foot);
  /** The card that the address leads to. The engineer may go back before it is loaded. */
  let wanted: string | undefined;
  const load = async (meetingId: MeetingId): Promise<MeetingCard[]> =>
    readCards((await call(bridge.cardStore.list(account.id, meetingId))).cards);

  return {
    async links(meetingId, address) {
      const cards = await load(meetingId);
      return cards.map(({ id, title }) =>
        el('a', { className: 'to-card', href: `${address}/${id}` }, title),
      );
    },
    open(meetingId, cardId, back) {
      wanted = cardId;
      load(meetingId)
        .then((cards) => {
          if (wanted !== cardId) return;
          const card = cards.find(({ id }) => id === cardId);
          if (!card) toast('This card no longer exists.', 'error');
          else {
            // The live place may show it too.
            const place = { meetingId, talk: () => undefined, onChange: liveCards.change };
            holder.open(card, FINISHED, place, { href: back, label: 'The meeting' });
          }
        })
        .catch(note);
    },
    close() {
      wanted = undefined;
      const { opened } = holder;
      holder.close();
      if (opened === undefined) return;
      const links = [...stage.querySelectorAll('a')];
      links.find((link) => addressOf(link).endsWith(`/${opened}`))?.focus({ preventScroll: true });
    },
  };
}
