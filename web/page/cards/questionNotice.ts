import { el, fill } from '../../../src/ui/elements.ts';
import { taskButton } from '../../../src/ui/tasks.ts';
import { icon } from '../icons.ts';
import type { LiveCards } from './liveCards.ts';

/**
 * Shows the latest question to the engineer over every place, with a link to its card, until they have
 * seen that.
 */
export function createQuestionNotice(cards: LiveCards): HTMLElement {
  const element = el('div', { className: 'callout' });
  let shownId: string | undefined;
  cards.listen(() => {
    const question = cards.cards.findLast(
      ({ id, reason }) => reason === 'question' && cards.unseen.has(id),
    );
    // The keyboard focus may be on one of its buttons.
    if (question?.id === shownId) return;
    shownId = question?.id;
    if (!question) {
      fill(element);
      return;
    }
    const { id, title } = question;
    const close = taskButton('', async () => cards.setSeen(id, true), {
      className: 'plain',
      ariaLabel: 'Close',
    });
    close.append(icon('close'));
    fill(
      element,
      el('p', {}, el('strong', {}, 'You were asked'), title),
      el('a', { className: 'button', href: `#live/${id}` }, 'See the answer'),
      close,
    );
  });
  return element;
}
