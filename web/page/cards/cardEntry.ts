/*
 * Turns one card and a context shared by the whole list into what the list shows and announces. An
 * entry makes its elements once; each `show` then fills them again, taking the middle from
 * `gistOf` and the foot from `originOf`. `newsOf` works apart from the elements: it makes a single
 * line of text from the same card and context.
 */
import { pointsOf } from '../../../src/data/memory/cardContents.ts';
import { type Child, el, fill, renew } from '../../../src/ui/elements.ts';
import { settingsLink } from '../problemView.ts';
import { duration } from '../times.ts';
import { correctedView, kindOf, points, sayView, splitAnswer } from './cardParts.ts';
import type { MeetingCard } from './meetingCard.ts';
import { fromSources, lookingIn, nothingIn } from './sources.ts';

export interface EntryContext {
  /** The start of the card's address. */
  readonly address: string;
  /**
   * Subtracted from a card's `atMs` to get the time shown above its title, so both must count from
   * the same moment.
   */
  readonly startedAt: number;
  /** The names of what is connected. */
  readonly sources: readonly string[];
  tryAgain(id: string): void;
}

/** A card in the list. Its element and its height stay the same in all its states. */
export interface CardEntry {
  readonly element: HTMLElement;
  readonly link: HTMLElement;
  show(card: MeetingCard, context: EntryContext): void;
}

export function createCardEntry(): CardEntry {
  const kind = el('p', { className: 'kind' });
  const link = el('a');
  const body = el('div', { className: 'gist' });
  const from = el('p', { className: 'from' });
  const element = el('article', { className: 'finding' }, kind, el('h2', {}, link), body, from);
  let shown = '';
  return {
    element,
    link,
    show(card, context) {
      const { id, state, title, atMs } = card;
      // The key covers all that is drawn from the card. A new `address` or `tryAgain` alone isn't
      // part of it and so causes no redraw.
      const key = JSON.stringify([card, context.sources, context.startedAt]);
      // Text that is being read or selected stays unchanged.
      if (key === shown) return;
      shown = key;
      element.classList.toggle('gathering', state === 'gathering');
      element.ariaBusy = String(state === 'gathering');
      kind.classList.toggle('asked', card.reason === 'question');
      const time = el('span', { className: 'time' }, duration(atMs - context.startedAt));
      fill(kind, kindOf(card), time);
      link.href = `${context.address}/${id}`;
      fill(link, title);
      renew(body, ...gistOf(card, context));
      fill(from, ...originOf(card, context));
    },
  };
}

/**
 * The state is checked before the content, so a failed or empty card shows its problem even if it
 * has content.
 */
export function gistOf(card: MeetingCard, { sources, tryAgain }: EntryContext): Child[] {
  const { id, state, reason, quote, say, content, problem } = card;
  const early = say !== '' && sayView(say);
  if (state === 'failed') {
    return [
      early,
      el('p', { className: 'problem' }, problem?.text),
      el(
        'div',
        { className: 'row' },
        problem?.isInSettings === true && settingsLink(),
        againButton(reason, () => tryAgain(id)),
      ),
    ];
  }
  if (state === 'empty') {
    return [early, el('p', { className: 'quiet' }, problem?.text ?? nothingFor(reason, sources))];
  }
  // Until there is content, the line to say takes the place of the quote. If both are empty, the
  // only child is `false`.
  if (!content) return [early || (quote !== '' && el('blockquote', {}, `“${quote}”`))];
  const { correction } = content;
  // There is an `answer` only for a question, with one or two items, which are joined into one
  // line to say. The points below are made from the other sections, so that it doesn't appear
  // twice.
  const { answer, others } = splitAnswer(reason, content);
  return [
    correction !== undefined && correctedView(correction),
    answer && sayView(answer.items.join(' ')),
    el('div', { className: 'room' }, points(pointsOf({ ...content, sections: others }))),
  ];
}

const nothingFor = (reason: MeetingCard['reason'], sources: readonly string[]): string =>
  reason === 'request' ? nothingIn(sources) : 'Nothing to add.';

/** Returns how a card's current state is announced. Empty if nobody is waiting for it. */
export function newsOf(card: MeetingCard, { sources }: EntryContext): string {
  const { state, reason, title, problem } = card;
  // This must come before the check for topics: a finished topic card is news, but one that is
  // gathering, empty or failed is not.
  if (state === 'finished') return `New card: ${title}`;
  if (reason === 'topic') return '';
  if (state !== 'gathering') return `${title}: ${problem?.text ?? nothingFor(reason, sources)}`;
  return reason === 'question' ? `You were asked: ${title}` : lookingIn(sources);
}

function againButton(reason: MeetingCard['reason'], tryAgain: () => void): HTMLElement {
  const label = reason === 'request' ? 'Ask again' : 'Try again';
  const button = el('button', { type: 'button', className: 'button' }, label);
  button.addEventListener('click', tryAgain);
  return button;
}

/**
 * While the card is gathering, this names the places being searched, even if some content is there
 * already. Later it names the content's sources.
 */
export function originOf({ state, content }: MeetingCard, { sources }: EntryContext): Child[] {
  if (state === 'gathering') return [el('span', { className: 'busy' }, lookingIn(sources))];
  return [content && fromSources(content)];
}
