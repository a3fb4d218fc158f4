import { type Child, el, fill } from '../../../src/ui/elements.ts';
import { announce } from '../../../src/ui/messages.ts';
import { taskButton } from '../../../src/ui/tasks.ts';
import { markdown } from '../markdown.ts';
import { turnView } from '../turnView.ts';
import type { Exchange } from './conversation.ts';
import { createLookups } from './lookups.ts';

/** Shows a question, then where it was looked up, then the answer. */
export interface ExchangeView {
  readonly element: HTMLElement;
  /** Shows what Kelvo has said so far. More may follow. */
  say(text: string): void;
  /** Shows something that waits for the engineer's decision. */
  ask(form: HTMLElement): void;
  /** Shows what the engineer decided, above Kelvo's reaction to it. */
  decided(form: HTMLElement, decision: string): void;
  /** Shows the current state of the exchange. */
  show(isRunning: boolean): void;
}

export function createExchangeView(
  exchange: Exchange,
  { isNew, askAgain }: { readonly isNew: boolean; readonly askAgain: () => void },
): ExchangeView {
  const lookups = createLookups(isNew);
  const decisions = el('div', { className: 'decisions' });
  const questions = el('div', { className: 'questions' });
  const words = el('div', { className: 'words' });
  const answer = turnView('Kelvo', words);
  const state = el('div', { className: 'state' });
  const element = el(
    'section',
    { className: 'exchange' },
    turnView('You', el('p', {}, exchange.question)),
    lookups.element,
    decisions,
    answer,
    questions,
    state,
  );
  let shownText = '';
  let wasRunning = false;
  const say = (text: string): void => {
    answer.hidden = text === '';
    // Text that is being read or selected stays unchanged.
    if (text !== shownText) fill(words, ...markdown(text));
    shownText = text;
  };
  say('');
  return {
    element,
    say,
    ask: (form) => questions.append(form),
    decided(form, decision) {
      form.remove();
      decisions.append(el('p', { className: 'quiet small' }, decision));
    },
    show(isRunning) {
      const { answer: final, failure, isInSettings = false } = exchange;
      lookups.show(exchange.lookups, !isRunning);
      if (final !== undefined) say(final);
      let now: Child[] = [];
      if (isRunning) now = [el('p', { className: 'quiet small busy' }, 'Working on it')];
      else questions.replaceChildren();
      if (failure !== undefined) {
        now = [failed(failure, isInSettings), taskButton('Ask again', async () => askAgain())];
      } else if (final === '') now = [el('p', { className: 'quiet' }, 'Kelvo had no answer.')];
      fill(state, ...now);
      if (isNew && isRunning !== wasRunning)
        announce(`${words.innerText} ${state.innerText}`, element);
      wasRunning = isRunning;
    },
  };
}

/** Returns the reason, and a link to where it can be fixed. */
function failed(reason: string, isInSettings: boolean): HTMLElement {
  const settings = el('a', { href: '#settings/models' }, 'Open Settings');
  return el('p', { className: 'problem' }, `${reason} `, isInSettings && settings);
}
