import { readContents } from '../../../src/data/memory/cardContents.ts';
import type { MeetingId } from '../../../src/shared/ids.ts';
import { el, fill, refocus, renew } from '../../../src/ui/elements.ts';
import { runTask } from '../../../src/ui/tasks.ts';
import { call } from '../bridge.ts';
import { problemOf } from '../problems.ts';
import type { Session } from '../session.ts';
import { gistOf, originOf, type EntryContext } from './cardEntry.ts';
import { contentViews, correctedView, sayView, splitAnswer } from './cardParts.ts';
import { createCorrectionForm } from './correctionForm.ts';
import type { CardContent, MeetingCard } from './meetingCard.ts';
import { sourceLabel } from './sources.ts';
import { createThread, warnIfNotStored } from './thread.ts';

/** Where an opened card is shown. */
export interface CardPlace {
  readonly meetingId: MeetingId;
  /** Returns what was said most recently, while the meeting is going on. */
  talk(): string | undefined;
  /** Called with what the engineer has changed about the card. */
  onChange?(id: string, change: Partial<CardContent>): void;
}

/** A single card with all its contents, its sources, and the conversation about it. */
export interface OpenedCard {
  readonly element: HTMLElement;
  /** The line for asking about it. */
  readonly askLine: HTMLElement;
  /** Shows the card's current state, without interrupting what the engineer is doing to it. */
  show(card: MeetingCard, context: EntryContext): void;
  /** Closes the part of the card that was opened last. Returns false if nothing is open. */
  closeLast(): boolean;
}

export function createOpenedCard(
  session: Session,
  first: MeetingCard,
  place: CardPlace,
): OpenedCard {
  const { bridge, account } = session;
  const { id } = first;
  const { meetingId } = place;
  let card = first;
  let shownIn: EntryContext | undefined;
  let shown = '';
  const reportAction = (action: 'expanded' | 'drilldown'): void =>
    bridge.telemetry.emitUxEvent({ kind: 'card_event', action, cardId: id, meetingId });
  reportAction('expanded');

  const title = el('h2');
  const body = el('div', { className: 'whole' });
  const more = el('div', { className: 'whole' });
  const deeper = el('button', { type: 'button', className: 'button' }, 'More detail');
  const correct = el('button', { type: 'button', className: 'button' }, 'Correct this');
  const says = el('p', { className: 'quiet small', role: 'status' });
  const actions = el('div', { className: 'row' }, deeper, correct, says);
  const correction = el('div');

  const thread = createThread(session, {
    id,
    meetingId,
    card: () => payloadOf(card),
    talk: place.talk,
  });
  const element = el(
    'article',
    { className: 'opened' },
    title,
    body,
    more,
    actions,
    correction,
    thread.element,
  );

  const show = (next: MeetingCard, context: EntryContext): void => {
    card = next;
    shownIn = context;
    const key = JSON.stringify([card, context.sources]);
    if (key === shown) return;
    shown = key;
    const { content } = card;
    title.textContent = card.title;
    actions.hidden = !content;
    if (!content) {
      renew(
        body,
        ...gistOf(card, context),
        el('p', { className: 'from' }, ...originOf(card, context)),
      );
      return;
    }
    const { detail } = content;
    const { answer, others } = splitAnswer(card.reason, content);
    renew(
      body,
      answer && sayView(answer.items.join(' '), sourceLabel(answer.source)),
      ...contentViews({ ...content, sections: others }),
    );
    fill(
      more,
      ...(detail ? contentViews(detail) : []),
      content.correction !== undefined && correctedView(content.correction),
    );
    deeper.hidden = detail !== undefined;
    correct.textContent = content.correction === undefined ? 'Correct this' : 'Correct it again';
  };

  /** The engineer may be reading something else by now, so this must not open the card again. */
  const change = (next: Partial<CardContent>): void => {
    if (!card.content || !shownIn) return;
    place.onChange?.(id, next);
    show({ ...card, content: { ...card.content, ...next } }, shownIn);
  };

  const lookDeeper = async (): Promise<void> => {
    reportAction('drilldown');
    fill(says, el('span', { className: 'busy' }, 'Looking deeper'));
    await askForDetail().finally(() => fill(says));
    refocus(correct);
  };
  deeper.addEventListener('click', () => void runTask(deeper, lookDeeper));
  const askForDetail = async (): Promise<void> => {
    const reply = await bridge.cardChat.run({
      card: payloadOf(card),
      mode: 'detail',
      transcriptWindow: place.talk(),
      userId: account.id,
      meetingId,
      requestId: crypto.randomUUID(),
    });
    if (!reply.ok) throw new Error((await problemOf(session, reply)).text);
    warnIfNotStored(reply);
    if (reply.mode === 'detail') change({ detail: readContents(reply.detail) });
  };

  const closeForm = (): void => {
    correction.replaceChildren();
    correct.hidden = false;
    correct.focus();
  };
  correct.addEventListener('click', () => {
    const form = createCorrectionForm(async (text) => {
      await call(bridge.cardStore.correct(account.id, meetingId, id, text));
      bridge.telemetry.emitUxEvent({
        kind: 'correction_event',
        correctionType: 'fact',
        meetingId,
      });
      const correctedByUser = { note: text, at: new Date().toISOString() };
      change({ correction: text, stored: { ...card.content?.stored, correctedByUser } });
      // Last, because the correction moves the button that gets the focus.
      closeForm();
    }, closeForm);
    correct.hidden = true;
    correction.replaceChildren(form);
    form.querySelector('textarea')?.focus();
    form.scrollIntoView({ block: 'nearest' });
  });

  return {
    element,
    askLine: thread.askLine,
    show,
    closeLast() {
      const isOpen = correction.hasChildNodes();
      if (isOpen) closeForm();
      return isOpen;
    },
  };
}

/** Also works for a card that isn't ready yet, because the engineer can already ask about its topic. */
function payloadOf({ id, title, quote, content }: MeetingCard): { readonly id: string } {
  const begun = { type: 'context', title, sections: [], triggerTranscript: quote };
  return { ...(content?.stored ?? begun), id };
}
