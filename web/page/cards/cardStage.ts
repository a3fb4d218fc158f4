import { el } from '../../../src/ui/elements.ts';
import { announce, note } from '../../../src/ui/messages.ts';
import { createAskLine } from '../askLine.ts';
import type { PlaceContext } from '../place.ts';
import type { Meeting } from '../transcripts.ts';
import { type EntryContext, newsOf } from './cardEntry.ts';
import { createCardHolder } from './cardHolder.ts';
import { createCardList } from './cardList.ts';
import type { MeetingCard } from './meetingCard.ts';
import { recentTalk } from './recentTalk.ts';
import { connectedSources } from './sources.ts';

/** Next to the transcript: the cards of the meeting, one of which may be open, and the ask line. */
interface CardStage {
  /** The list, for the stage. */
  readonly element: HTMLElement;
  /** Shows the cards of this meeting. Undefined hides everything. */
  begin(meeting: Meeting | undefined): void;
  /** Opens the card with this id, or closes the current one. */
  open(id: string | undefined): void;
}

const ADDRESS = '#live';

export function createCardStage(
  context: PlaceContext,
  stage: HTMLElement,
  foot: HTMLElement,
): CardStage {
  const { recorder, cards } = context;
  const list = createCardList({
    unseen: cards.unseen,
    setSeen: cards.setSeen,
    close: cards.close,
    isOpened: (id) => holder.opened === id,
    goToList: () => open(undefined),
  });
  const askLine = createAskLine((question) => {
    cards.ask(question);
    // Somebody who asks wants to see the result.
    stage.scrollTop = stage.scrollHeight;
    return true;
  }, 'Ask Kelvo about this meeting or your project');
  const asking = el('div', { className: 'asking' }, list.news, askLine.element);
  foot.append(asking);
  const holder = createCardHolder(context, stage, asking);

  let entries: EntryContext = {
    address: ADDRESS,
    startedAt: 0,
    sources: ['past meetings'],
    tryAgain: cards.tryAgain,
  };
  const announced = new Map<string, MeetingCard['state']>();

  const show = (): void => {
    list.show(cards.cards, entries);
    const opened = cards.cards.find(({ id }) => id === holder.opened);
    if (opened) openCard(opened);
    for (const card of cards.cards) {
      const { id, state, reason } = card;
      if (announced.get(id) === state) continue;
      announced.set(id, state);
      // A question to the engineer matters in every place.
      announce(newsOf(card, entries), reason === 'question' ? undefined : asking);
    }
  };
  const openCard = (card: MeetingCard): void =>
    holder.open(
      card,
      entries,
      {
        meetingId: cards.meeting?.id ?? '',
        talk: () => recorder.meeting && recentTalk(recorder.meeting),
        onChange: cards.change,
      },
      { href: ADDRESS, label: 'All cards' },
    );

  const open = (id: string | undefined): void => {
    const card = cards.cards.find((each) => each.id === id);
    askLine.element.hidden = card !== undefined;
    if (card) {
      cards.setSeen(card.id, true);
      openCard(card);
      return;
    }
    // If the address of a card that isn't shown stayed, its link wouldn't work.
    if (location.hash.startsWith(`${ADDRESS}/`)) history.replaceState(null, '', ADDRESS);
    const { opened } = holder;
    holder.close();
    if (opened !== undefined) list.focus(opened);
  };

  cards.listen(show);
  return {
    element: list.element,
    begin(meeting) {
      asking.hidden = meeting === undefined;
      open(undefined);
      if (!meeting) return;
      entries = { ...entries, startedAt: meeting.startedAt };
      connectedSources(context)
        .then((sources) => {
          entries = { ...entries, sources };
          show();
        })
        .catch(note);
    },
    open,
  };
}
